#include "scripts/sandbox/private_mounts.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <cerrno>
#include <set>

#include "base/error.h"

namespace scripts {
namespace {

bool Write(const char* path, std::string_view text) {
    return base::File(::open(path, O_WRONLY | O_CLOEXEC)).WriteAll(text);
}

bool IsGone() { return errno == ENOENT || errno == ENOTDIR; }

// Covers a path with itself, so that the mount can have properties of its own.
bool MountAgain(const char* path) { return ::mount(path, path, nullptr, MS_BIND | MS_REC, nullptr) == 0 || IsGone(); }

bool Fix(const char* path) {
    mount_attr attributes{};
    attributes.attr_set = MOUNT_ATTR_RDONLY;
    return ::mount_setattr(AT_FDCWD, path, AT_RECURSIVE, &attributes, sizeof attributes) == 0 || IsGone();
}

// A copy of the mounts below a path, for a place of its own. Both paths may lie among files of scripts, which could put
// a link there at any moment.
base::File Take(const char* path) {
    const base::File found = OpenWithoutLinks(path);
    return base::File(
        ::open_tree(found.Number(), "", OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_RECURSIVE | AT_EMPTY_PATH));
}

bool Place(const base::File& tree, const char* path) {
    const base::File place = OpenWithoutLinks(path);
    return ::move_mount(tree.Number(), "", place.Number(), "", MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH) == 0;
}

}  // namespace

Paths WithAncestors(const Paths& folders) {
    std::set<std::filesystem::path> all;
    for (std::filesystem::path path : folders)
        for (; path.parent_path().has_relative_path(); path = path.parent_path()) all.insert(path);
    return {all.begin(), all.end()};
}

PrivateMounts::PrivateMounts(View view)
    : view_(std::move(view)),
      user_map_(fmt::format("{0} {0} 1", ::geteuid())),
      group_map_(fmt::format("{0} {0} 1", ::getegid())) {
    Paths kept = view_.readable;
    kept.insert(kept.end(), view_.writable.begin(), view_.writable.end());
    for (const View::Pair& file : view_.files) kept.push_back(file.to);
    if (kept.size() > kMaxKept) base::ThrowInternal("too many folders for one sandbox");
    kept.resize(kept.size() - view_.files.size());
    // A link may stand in a folder that nothing else is kept of.
    for (const View::Pair& link : view_.links) kept.push_back(link.at.parent_path());
    made_ = WithAncestors(kept);
}

bool PrivateMounts::IsPossible() const {
    const pid_t child = ::fork();
    if (child == 0) ::_exit(Enter() ? 0 : 1);
    int status = -1;
    while (child > 0 && ::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

// Only root may mount without a user namespace.
bool PrivateMounts::Unshare() const {
    // Memory that processes of one system user share by a number, in no file.
    constexpr int kOwn = CLONE_NEWNS | CLONE_NEWIPC;
    if (::geteuid() == 0) return ::unshare(kOwn) == 0;
    return ::unshare(CLONE_NEWUSER | kOwn) == 0 && Write("/proc/self/setgroups", "deny") &&
           Write("/proc/self/uid_map", user_map_) && Write("/proc/self/gid_map", group_map_);
}

bool PrivateMounts::Enter() const {
    if (!Unshare() || ::mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) != 0) return false;
    base::File trees[kMaxKept];
    std::size_t taken = 0;
    for (const Paths* kept : {&view_.readable, &view_.writable})
        for (const auto& folder : *kept) trees[taken++] = Take(folder.c_str());
    for (const auto& file : view_.files) trees[taken++] = Take(file.to.c_str());
    for (const Paths* paths : {&view_.pinned, &view_.fixed})
        for (const auto& path : *paths)
            if (path.has_relative_path() && !MountAgain(path.c_str())) return false;
    for (const auto& folder : view_.hidden)
        if (::mount("tmpfs", folder.c_str(), "tmpfs", 0, "mode=0755") != 0 && !IsGone()) return false;

    const mode_t mask = ::umask(0);
    for (const auto& folder : made_) ::mkdir(folder.c_str(), 0755);
    ::umask(mask);
    for (const auto& link : view_.links) ::symlink(link.to.c_str(), link.at.c_str());
    std::size_t placed = 0;
    for (const auto& folder : view_.readable)
        if (!Place(trees[placed++], folder.c_str())) return false;
    for (const Paths* paths : {&view_.hidden, &view_.fixed})
        for (const auto& path : *paths)
            if (!Fix(path.c_str())) return false;
    for (const auto& folder : view_.writable)
        if (!Place(trees[placed++], folder.c_str())) return false;
    for (const auto& file : view_.files)
        if (!Place(trees[placed++], file.at.c_str()) || !Fix(file.at.c_str())) return false;
    // The working directory would still lead to what lies under the mounts.
    return ::chdir("/") == 0;
}

}  // namespace scripts
