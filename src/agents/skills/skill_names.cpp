#include "agents/skills/skill_names.h"

#include <boost/algorithm/string/replace.hpp>

#include "base/error.h"
#include "base/files/paths.h"
#include "base/text/values.h"

namespace agents {
namespace {

bool IsLetterOrDigit(char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }

}  // namespace

std::string SanitizeSkillDirName(std::string_view name) {
    std::string clean(base::Trim(name));
    boost::replace_all(clean, "\\", "-");
    boost::replace_all(clean, "/", "-");
    boost::replace_all(clean, "..", "");
    clean = base::Trim(clean);
    try {
        return base::Segment(clean);
    } catch (const base::Error&) {
        return {};
    }
}

bool IsSkillDirName(std::string_view name) { return !name.empty() && SanitizeSkillDirName(name) == name; }

std::string SlugSkillDirName(std::string_view title) {
    std::string slug;
    for (const char c : base::Lower(base::Trim(title))) {
        if (IsLetterOrDigit(c)) slug += c;
        else if (std::string_view(" -._").find(c) != std::string_view::npos && !slug.empty() && slug.back() != '-')
            slug += '-';
    }
    if (slug.ends_with('-')) slug.pop_back();
    return slug;
}

std::string FormatSkillName(std::string_view name) {
    std::string title;
    bool begins = true;
    for (const char c : name) {
        if (c == '-') {
            begins = true;
            continue;
        }
        if (begins && !title.empty()) title += ' ';
        title += begins && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
        begins = false;
    }
    return title;
}

}  // namespace agents
