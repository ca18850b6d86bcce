#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <vector>

namespace scripts {

// Makes a system user the owner of a folder with all that it holds, unless that was done and nobody has called
// NoteForeignFiles since. The path has no links, and none that somebody puts there now is followed. Throws Error when
// that fails.
void GiveFolder(const std::filesystem::path& folder, uid_t user, mode_t mode);
// Call when files of others may come into the folder, which are to be given away, too.
void NoteForeignFiles(const std::filesystem::path& folder);

// For as long as this lives, this thread opens files with the rights of that user; nothing: with the server's own.
class ActAs {
public:
    explicit ActAs(std::optional<uid_t> user);
    ~ActAs();
    ActAs(const ActAs&) = delete;

private:
    const bool switches_;
    std::vector<gid_t> groups_;
};

// Moves what one folder holds into another, and leaves a link to that one in its place. Where both have a file of some
// name, the moved one gets a longer name. Does nothing where `from` is no folder, so a later call goes on after a
// crash.
void MoveFolderInto(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace scripts
