#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace server {

// Where the system allows no mounts, a script that runs as the server's user can take the modes of the server's files
// away, and the next start would fail. This gives the owner's rights back to what lies in the server's folder and its
// settings, and returns what it has changed.
std::vector<std::string> RestoreFileModes(const std::filesystem::path& folder);

}  // namespace server
