#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace base {

// The folder of the running program, links resolved.
std::filesystem::path ProgramFolder();

// Nothing when there is no such file; throws Error when it can't be read.
std::optional<std::string> ReadFile(const std::filesystem::path& path);

// Replaces the file atomically: after a crash it holds the old or the new content, never a part.
void WriteFileSafely(const std::filesystem::path& path, std::string_view content, mode_t mode);

// Makes the folder, with its parents, unless it is there. Only a new one gets the mode.
void MakeFolder(const std::filesystem::path& path, mode_t mode);

}  // namespace base
