#include "server/file_modes.h"

namespace server {
namespace {

namespace fs = std::filesystem;

// Nothing is lost by a failure: whoever needs the file tells why it can't be read.
void Restore(const fs::path& path, std::vector<std::string>& changed) {
    std::error_code failed;
    const fs::file_status status = fs::symlink_status(path, failed);
    if (!fs::is_directory(status) && !fs::is_regular_file(status)) return;
    fs::perms owners = fs::perms::owner_read;
    if (fs::is_directory(status)) owners |= fs::perms::owner_write | fs::perms::owner_exec;
    // An operator may have closed others to changes.
    else if (path.filename().native().find(".db") != std::string::npos) owners |= fs::perms::owner_write;
    if ((status.permissions() & owners) == owners) return;
    fs::permissions(path, owners, fs::perm_options::add | fs::perm_options::nofollow, failed);
    if (!failed) changed.push_back(path);
}

}  // namespace

std::vector<std::string> RestoreFileModes(const fs::path& folder) {
    std::vector<std::string> changed;
    for (const fs::path& place : {folder, folder / "conf"}) {
        Restore(place, changed);
        std::error_code missing;
        for (fs::directory_iterator entry(place, missing), end; entry != end; entry.increment(missing))
            Restore(entry->path(), changed);
    }
    return changed;
}

}  // namespace server
