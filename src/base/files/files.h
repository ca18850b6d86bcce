#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace base {

// The folder of the running program, links resolved.
std::filesystem::path ProgramFolder();

// Nothing when there is no such file; throws Error when it can't be read.
std::optional<std::string> ReadFile(const std::filesystem::path& path);

// Replaces the file atomically: after a crash it holds the old or the new content, never a part.
void WriteFileSafely(const std::filesystem::path& path, std::string_view content, mode_t mode);

// Makes a file that only its owner may use, and opens it with these flags of open(2), too. Like all that a server of
// root makes, it belongs to the owner of its folder. Not open, with the reason in errno, when there is one already.
File MakeFile(const std::filesystem::path& path, int flags);

// Makes the folder, with its parents, unless it is there. Only a new one gets the mode.
void MakeFolder(const std::filesystem::path& path, mode_t mode);

}  // namespace base
