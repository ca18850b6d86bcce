#pragma once

#include <string>
#include <string_view>

#include "base/files/paths.h"

namespace agents {

// Unpacks a ZIP file into the folder of a skill, whose other files stay. The SKILL.md lies at the archive's root or in
// its only folder. Throws Error (internalError), and leaves the skill as it was, when the archive is no skill, damaged,
// or unpacks to more than 200 MB or 10,000 files.
void UnzipSkill(std::string_view archive, const base::Folder& skills, const std::string& name);

}  // namespace agents
