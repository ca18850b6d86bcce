#include "agents/skills/front_matter.h"

#include <yaml-cpp/yaml.h>

#include "base/reason.h"
#include "base/text/values.h"

namespace agents {
namespace {

std::string TextIn(const YAML::Node& record, const char* key) {
    const YAML::Node value = record[key];
    return value && value.IsScalar() ? std::string(base::Trim(value.Scalar())) : std::string();
}

// Takes the next line off the front of the text.
std::string_view TakeLine(std::string_view& rest) {
    const std::size_t end = std::min(rest.find('\n'), rest.size());
    const std::string_view line = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return line;
}

[[noreturn]] void Refuse(const std::string& why) {
    base::ThrowInvalid("the front matter " + why, base::OnPages("skills.wrong_front_matter").With("cause", why));
}

[[noreturn]] void RefuseMissing(std::string why) {
    base::ThrowInvalid(std::move(why), base::OnPages("skills.no_front_matter"));
}

}  // namespace

SkillFrontMatter ParseSkillYaml(const std::string& text) try {
    const YAML::Node record = YAML::Load(text);
    if (!record.IsMap()) Refuse("holds no keys");
    SkillFrontMatter matter{
        .id = TextIn(record, "id"), .name = TextIn(record, "name"), .description = TextIn(record, "description")};
    if (const YAML::Node tags = record["tags"]; tags && tags.IsSequence())
        for (const YAML::Node& tag : tags)
            if (tag.IsScalar()) matter.tags.push_back(tag.Scalar());
    if (const YAML::Node locales = record["locales"]; locales && locales.IsMap())
        for (const auto& each : locales)
            if (each.first.IsScalar() && each.second.IsMap())
                matter.locales[each.first.Scalar()] = {TextIn(each.second, "name"), TextIn(each.second, "description")};
    return matter;
} catch (const YAML::Exception& error) {
    Refuse("is no valid YAML, in line " + std::to_string(error.mark.line + 1) + ": " + error.msg +
           ". Put quotes around texts with a colon.");
}

SkillFrontMatter ParseSkillFrontMatter(std::string_view skill) {
    constexpr std::string_view kDashes = "---";
    std::string_view rest = skill;
    // Some editors write a byte order mark.
    if (rest.starts_with("\xEF\xBB\xBF")) rest.remove_prefix(3);
    if (base::Trim(TakeLine(rest)) != kDashes) RefuseMissing("skill file must start with YAML front matter (---)");
    const std::string_view begin = rest;
    while (!rest.empty()) {
        const std::size_t before = begin.size() - rest.size();
        if (base::Trim(TakeLine(rest)) == kDashes) return ParseSkillYaml(std::string(begin.substr(0, before)));
    }
    RefuseMissing("invalid markdown format: missing closing ---");
}

SkillFrontMatter CheckSkillFrontMatter(std::string_view skill) {
    SkillFrontMatter matter = ParseSkillFrontMatter(skill);
    if (matter.name.empty()) RefuseMissing("SKILL.md missing valid YAML front matter (name field required)");
    if (matter.description.empty())
        RefuseMissing("SKILL.md missing valid YAML front matter (description field required)");
    return matter;
}

}  // namespace agents
