#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/skills/front_matter.h"
#include "base/files/paths.h"

// Instructions that agents read when a task calls for them. A skill is a folder with a SKILL.md and whatever this one
// refers to, or a single file.
namespace agents {

inline constexpr const char* kSkillFile = "SKILL.md";

// Where skills lie, side by side.
struct SkillFolder {
    std::filesystem::path path;  // as agents see it
    base::Folder folder;
};

struct Skill {
    std::string name;
    std::string description;
    std::vector<std::string> tags;
    std::map<std::string, SkillLocaleText> locales;  // what people read of it, by language
    std::string fileName;                            // of its folder, or of its only file
    std::filesystem::path filePath;                  // what an agent reads first

    // All that belongs to it: its folder, or its only file.
    std::filesystem::path Place() const { return filePath.filename() == fileName ? filePath : filePath.parent_path(); }
    // Cards name the folder. They may leave out the ending of a single file.
    bool IsNamedIn(const std::vector<std::string>& names) const;
};

// What the skill in this folder says of itself; nothing when there is none. Throws Error for one that can't be read.
std::optional<SkillFrontMatter> ReadSkill(const SkillFolder& place, const std::string& name);

// Those of all folders. Of several with the same name or folder's name, the last counts. What can't be read is logged
// and left out.
std::vector<Skill> GetSkills(const std::vector<SkillFolder>& folders);

// What the system prompt says of the skills that an agent has; "" without any.
std::string GenerateSkillDescriptionPrompt(const std::vector<Skill>& skills);

}  // namespace agents
