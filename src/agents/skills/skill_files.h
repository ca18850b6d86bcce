#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files/paths.h"
#include "base/json/json.h"

namespace agents {

// A file of a skill as it travels: in `text`, or in `base64` when it isn't UTF-8.
struct SkillFile {
    std::string path;  // within the skill's folder
    std::string text;
    std::string base64;
    bool executable = false;

    static constexpr std::string_view kJsonOptional[] = {"text", "base64", "executable"};
};
BOOST_DESCRIBE_STRUCT(SkillFile, (), (path, text, base64, executable))

struct SkillFiles {
    std::vector<SkillFile> files;
    std::vector<std::string> skipped;  // the paths of those that are too large or can't be read, and of links
};

// Both are in the order of their paths. Throws Error when the folder can't be read.
SkillFiles ReadSkillFiles(const base::Folder& folder);

// Other files in the folder stay. Returns the paths of those that could not be written, sorted; throws Error when the
// folder can't be made.
std::vector<std::string> WriteSkillFiles(const base::Folder& folder, const std::vector<SkillFile>& files);

}  // namespace agents
