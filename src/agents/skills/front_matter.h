#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace agents {

struct SkillLocaleText {
    std::string name;
    std::string description;
};
BOOST_DESCRIBE_STRUCT(SkillLocaleText, (), (name, description))

// What a skill says of itself, in YAML.
struct SkillFrontMatter {
    std::string id;
    std::string name;
    std::string description;
    std::vector<std::string> tags;
    std::map<std::string, SkillLocaleText> locales;  // by language
};

// Both throw Error that says what is wrong. The front matter stands at the top of a SKILL.md, between two lines "---".
SkillFrontMatter ParseSkillFrontMatter(std::string_view skill);
SkillFrontMatter ParseSkillYaml(const std::string& text);

// The same for a skill that somebody sends: it needs a name and a description.
SkillFrontMatter CheckSkillFrontMatter(std::string_view skill);

}  // namespace agents
