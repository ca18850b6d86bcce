#pragma once

#include <sys/types.h>

#include <filesystem>

namespace scripts {

// Makes a system user the owner of a folder with all that it holds, unless it is already. The path has no links, and
// none that somebody puts there now is followed. Throws Error when that fails.
void GiveFolder(const std::filesystem::path& folder, uid_t user, gid_t group, mode_t mode);

// Moves what one folder holds into another, and leaves a link to that one in its place. Where both have a file of some
// name, the moved one gets a longer name. Does nothing where `from` is no folder, so a later call goes on after a
// crash.
void MoveFolderInto(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace scripts
