/*
 * Makes names for the folders of skills, and titles from such names. SanitizeSkillDirName sets
 * what is allowed, and both the check and the slugs of titles with letters beyond ASCII rest on
 * it.
 */
#include "agents/skills/skill_names.h"

#include <boost/algorithm/string/replace.hpp>

#include "base/error.h"
#include "base/files/paths.h"
#include "base/text/characters.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::size_t kMaxName = 255;  // bytes, as file systems have it

bool IsLetterOrDigit(char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }

// Whether there is a letter or digit beyond ASCII.
bool HasOtherLetters(std::string_view text) {
    bool found = false;
    base::ForEachCharacter(text, [&](std::string_view character) {
        found = found || (character.size() > 1 && base::IsLetterOrDigit(character));
    });
    return found;
}

}  // namespace

std::string SanitizeSkillDirName(std::string_view name) {
    // "a/b" becomes "a-b", and "../x" becomes "-x". The second trim is needed because removing
    // dots can bare a space: ".. notes" leaves " notes". A name that is too long gives "" and
    // isn't cut.
    std::string clean(base::Trim(name));
    boost::replace_all(clean, "\\", "-");
    boost::replace_all(clean, "/", "-");
    boost::replace_all(clean, "..", "");
    clean = base::Trim(clean);
    if (clean.size() > kMaxName) return {};
    try {
        return base::Segment(clean);
    } catch (const base::Error&) {
        return {};
    }
}

// A name is valid when cleaning changes nothing. "" would pass that test too, hence the check
// before it.
bool IsSkillDirName(std::string_view name) { return !name.empty() && SanitizeSkillDirName(name) == name; }

std::string SlugSkillDirName(std::string_view title) {
    if (HasOtherLetters(title)) return SanitizeSkillDirName(title);
    std::string slug;
    // "C++ & C#" gives "cplusplus-csharp": the "&" is dropped, and the space after it adds no
    // second hyphen. In "# Notes" the sign has nothing before it to belong to, so the result is
    // "notes".
    for (const char c : base::Lower(base::Trim(title))) {
        if (IsLetterOrDigit(c)) slug += c;
        // "C", "C++" and "C#" are three names.
        else if ((c == '+' || c == '#') && !slug.empty() && slug.back() != '-') slug += c == '+' ? "plus" : "sharp";
        else if (std::string_view(" -._").find(c) != std::string_view::npos && !slug.empty() && slug.back() != '-')
            slug += '-';
    }
    // "Notes." has become "notes-" by now.
    if (slug.ends_with('-')) slug.pop_back();
    return slug;
}

std::string FormatSkillName(std::string_view name) {
    std::string title;
    bool begins = true;
    // Hyphens in a row, or at the beginning, add no extra spaces: "-a--b" gives "A B". Only small
    // ASCII letters are raised.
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
