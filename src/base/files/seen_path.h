#pragma once

#include <filesystem>

namespace base {

// The path of what a folder holds under these names as people see them: U+FFFD stands for each byte that isn't UTF-8,
// and an accent may be a character of its own, as on a Mac. In a new name it is part of its letter. Throws Error when
// several names look alike, and none is written so.
std::filesystem::path FindSeen(const std::filesystem::path& folder, const std::filesystem::path& path);

}  // namespace base
