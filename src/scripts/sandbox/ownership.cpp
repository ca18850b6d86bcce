#include "scripts/sandbox/ownership.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <map>

#include "base/error.h"
#include "base/files/file.h"
#include "base/files/removal.h"
#include "base/log/log.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

// Set on a folder that was given away with all that it held. Its files then also get its group.
constexpr mode_t kGiven = S_ISGID;

// Hands over what a folder holds. Links aren't followed.
class Handover {
public:
    explicit Handover(uid_t user) : user_(user) {}

    void GiveEntries(const base::File& folder, int depth = 0) {
        if (depth == kMaxDepth) return;
        for (const std::string& name : base::NamesIn(folder).value_or(std::vector<std::string>())) {
            base::File entry(::openat(folder.Number(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            struct stat status {};
            if (!entry.IsOpen() || ::fstat(entry.Number(), &status) != 0) continue;
            if (S_ISDIR(status.st_mode)) {
                Give(entry);
                GiveEntries(base::File(::openat(entry.Number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)), depth + 1);
            } else if (status.st_nlink == 1 || ++names_[{status.st_dev, status.st_ino}] == status.st_nlink) {
                // A file that also has a name elsewhere stays as it is: it may be any of the machine's.
                Give(entry);
            }
        }
    }

private:
    static constexpr int kMaxDepth = 1000;  // each level holds open files, and nobody's own work lies that deep

    void Give(const base::File& entry) const {
        [[maybe_unused]] const int given = ::fchownat(entry.Number(), "", user_, user_, AT_EMPTY_PATH);
    }

    const uid_t user_;
    std::map<std::pair<dev_t, ino_t>, nlink_t> names_;  // seen so far, of files with several
};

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
        int number = 1;
        while (number < 100 && !move(fmt::format("{}.from-scripts{}", name, number))) ++number;
        base::log::Warning("{} was there already: what scripts have made is {}.from-scripts{} now",
                           (to.Path() / name).native(), name, number);
    }
}

}  // namespace

void GiveFolder(const fs::path& folder, uid_t user, mode_t mode) {
    const base::File opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status {};
    std::error_code gone;
    if (!opened.IsOpen() || ::fstat(opened.Number(), &status) != 0 ||
        fs::read_symlink(fmt::format("/proc/self/fd/{}", opened.Number()), gone) != folder)
        base::ThrowInternal("can't open " + folder.native());
    if (status.st_uid == user && status.st_gid == user && (status.st_mode & kGiven) != 0) return;
    Handover(user).GiveEntries(opened);  // first, so that it is done again after a crash
    if (::fchown(opened.Number(), user, user) != 0 || ::fchmod(opened.Number(), mode | kGiven) != 0)
        base::ThrowInternal(fmt::format("can't give {} to the system user {}", folder.native(), user));
}

void NoteForeignFiles(const fs::path& folder) {
    struct stat status {};
    if (::stat(folder.c_str(), &status) == 0 && (status.st_mode & kGiven) != 0)
        ::chmod(folder.c_str(), status.st_mode & 07777 & ~kGiven);
}

// These calls are the thread's own, unlike those of the C library. The kernel takes root's access to all files away
// with them, and gives it back.
ActAs::ActAs(std::optional<uid_t> user) : switches_(user && *user != ::geteuid()) {
    if (!switches_) return;
    groups_.resize(static_cast<std::size_t>(std::max(::getgroups(0, nullptr), 0)));
    ::getgroups(static_cast<int>(groups_.size()), groups_.data());
    ::syscall(SYS_setgroups, 0, nullptr);
    ::syscall(SYS_setfsgid, *user);
    ::syscall(SYS_setfsuid, *user);
}

ActAs::~ActAs() {
    if (!switches_) return;
    ::syscall(SYS_setfsuid, ::geteuid());
    ::syscall(SYS_setfsgid, ::getegid());
    ::syscall(SYS_setgroups, groups_.size(), groups_.data());
}

void MoveFolderInto(const fs::path& from, const fs::path& to) {
    const base::File source(::open(from.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!source.IsOpen()) return;
    MoveEntries(source, base::File(::open(to.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    std::error_code failed;
    if (fs::remove(from, failed)) fs::create_directory_symlink(to.lexically_relative(from.parent_path()), from, failed);
}

}  // namespace scripts
