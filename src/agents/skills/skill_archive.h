#pragma once

#include <string_view>

#include "base/files/paths.h"

namespace agents {

// Unpacks a ZIP file into a skill's folder, whose other files stay. The SKILL.md lies at the archive's root or in its
// only folder. Throws Error (internalError), and has written nothing, when it is no skill, damaged, or unpacks to more
// than 200 MB or 10,000 files.
void UnzipSkill(std::string_view archive, const base::Folder& folder);

}  // namespace agents
