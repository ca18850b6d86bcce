#pragma once

#include <string>
#include <string_view>

// The names of the folders in which skills lie.
namespace agents {

// A proposed name as it may be used, "" when nothing of it can. A name that is clean stays as it is.
std::string SanitizeSkillDirName(std::string_view name);
bool IsSkillDirName(std::string_view name);
// A folder's name made from a title: "My great skill!" gives "my-great-skill". One that would lose letters stays as it
// is, since "周报 v2" and "日报 v2" are two skills. "" when there is no letter or digit.
std::string SlugSkillDirName(std::string_view title);
// The other way round: "goal-decide" gives "Goal Decide".
std::string FormatSkillName(std::string_view name);

}  // namespace agents
