#include "scripts/sandbox/ownership.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include "base/error.h"
#include "base/files/file.h"
#include "base/files/removal.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

// Hands over what a folder holds. Links aren't followed, and a file that also has a name elsewhere stays as it is.
void GiveEntries(const base::File& folder, uid_t user, gid_t group) {
    for (const std::string& name : base::NamesIn(folder).value_or(std::vector<std::string>())) {
        const base::File entry(::openat(folder.Number(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat status {};
        if (!entry.IsOpen() || ::fstat(entry.Number(), &status) != 0) continue;
        if (!S_ISDIR(status.st_mode) && status.st_nlink != 1) continue;
        [[maybe_unused]] const int given = ::fchownat(entry.Number(), "", user, group, AT_EMPTY_PATH);
        if (S_ISDIR(status.st_mode))
            GiveEntries(base::File(::openat(entry.Number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), user, group);
    }
}

// Both folders may belong to a script's user, who could put a link anywhere: so everything goes by open folders.
void MoveEntries(const base::File& from, const base::File& to) {
    for (const std::string& name : base::NamesIn(from).value_or(std::vector<std::string>())) {
        const auto move = [&](const std::string& new_name) {
            return ::renameat2(from.Number(), name.c_str(), to.Number(), new_name.c_str(), RENAME_NOREPLACE) == 0;
        };
        if (move(name)) continue;
        constexpr int kAsFolder = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        const base::File inner(::openat(from.Number(), name.c_str(), kAsFolder));
        const base::File taken(::openat(to.Number(), name.c_str(), kAsFolder));
        if (inner.IsOpen() && taken.IsOpen()) {
            MoveEntries(inner, taken);
            ::unlinkat(from.Number(), name.c_str(), AT_REMOVEDIR);
            continue;
        }
        for (int number = 1; number < 100 && !move(fmt::format("{}.from-scripts{}", name, number)); ++number) {
        }
    }
}

}  // namespace

void GiveFolder(const fs::path& folder, uid_t user, gid_t group, mode_t mode) {
    const base::File opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status {};
    std::error_code gone;
    if (!opened.IsOpen() || ::fstat(opened.Number(), &status) != 0 ||
        fs::read_symlink(fmt::format("/proc/self/fd/{}", opened.Number()), gone) != folder)
        base::ThrowInternal("can't open " + folder.native());
    if (status.st_uid == user && status.st_gid == group) return;
    GiveEntries(opened, user, group);  // first, so that it is done again after a crash
    if (::fchown(opened.Number(), user, group) != 0 || ::fchmod(opened.Number(), mode) != 0)
        base::ThrowInternal(fmt::format("can't give {} to the system user {}", folder.native(), user));
}

void MoveFolderInto(const fs::path& from, const fs::path& to) {
    const base::File source(::open(from.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!source.IsOpen()) return;
    MoveEntries(source, base::File(::open(to.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    std::error_code failed;
    if (fs::remove(from, failed)) fs::create_directory_symlink(to.filename(), from, failed);
}

}  // namespace scripts
