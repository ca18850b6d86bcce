/*
 * Covers folders with read-only tmpfs mounts in a mount namespace of the process's own and puts
 * the kept folders back inside. The constructor prepares the path lists and id maps, so that Enter
 * needs no more than system calls. Enter copies the kept trees, pins the way to the hidden
 * folders, covers these, and moves the copies in. IsPossible tries all that in a forked child,
 * which leaves the caller's own mounts alone.
 */
#include "scripts/sandbox/hiding_mounts.h"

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

// The folders with their ancestors, outer ones first, without those directly in "/".
Paths WithAncestors(const Paths& folders) {
    // The set drops duplicates and sorts a parent before what it holds, so that mkdir can follow
    // this order. /a/b/c gives /a/b and /a/b/c, without /a.
    std::set<std::filesystem::path> all;
    for (std::filesystem::path path : folders)
        for (; path.parent_path().has_relative_path(); path = path.parent_path()) all.insert(path);
    return {all.begin(), all.end()};
}

bool Write(const char* path, std::string_view text) {
    return base::File(::open(path, O_WRONLY | O_CLOEXEC)).WriteAll(text);
}

}  // namespace

HidingMounts::HidingMounts(Paths hidden, Paths kept)
    : hidden_(std::move(hidden)),
      kept_(std::move(kept)),
      made_(WithAncestors(kept_)),
      user_map_(fmt::format("{0} {0} 1", ::geteuid())),
      group_map_(fmt::format("{0} {0} 1", ::getegid())) {
    if (kept_.size() > kMaxKept) throw base::Error(base::codes::kInternal, "too many folders for one sandbox");
    Paths parents;
    for (const auto& folder : hidden_) parents.push_back(folder.parent_path());
    pinned_ = WithAncestors(parents);
}

bool HidingMounts::IsPossible() const {
    const pid_t child = ::fork();
    if (child == 0) ::_exit(Enter() ? 0 : 1);
    int status = -1;
    while (child > 0 && ::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

// Only root may mount without a user namespace.
bool HidingMounts::Unshare() const {
    if (::geteuid() == 0) return ::unshare(CLONE_NEWNS) == 0;
    // The kernel takes a group map from an unprivileged process only after setgroups is denied.
    // Each map leads one id to itself, such as "1000 1000 1".
    return ::unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0 && Write("/proc/self/setgroups", "deny") &&
           Write("/proc/self/uid_map", user_map_) && Write("/proc/self/gid_map", group_map_);
}

bool HidingMounts::Enter() const {
    if (!Unshare() || ::mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) != 0) return false;
    base::File trees[kMaxKept];
    // Must come before the tmpfs mounts, under which these paths no longer lead to the real
    // folders.
    for (std::size_t at = 0; at < kept_.size(); ++at)
        trees[at] = base::File(::open_tree(AT_FDCWD, kept_[at].c_str(), OPEN_TREE_CLONE | AT_RECURSIVE));
    for (const auto& folder : pinned_)
        if (::mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND | MS_REC, nullptr) != 0) return false;
    for (const auto& folder : hidden_)
        if (::mount("tmpfs", folder.c_str(), "tmpfs", 0, "mode=0755") != 0) return false;

    const mode_t mask = ::umask(0);
    for (const auto& folder : made_) ::mkdir(folder.c_str(), 0755);
    ::umask(mask);
    for (std::size_t at = 0; at < kept_.size(); ++at)
        if (::move_mount(trees[at].Number(), "", AT_FDCWD, kept_[at].c_str(), MOVE_MOUNT_F_EMPTY_PATH) != 0)
            return false;
    // Comes last because mkdir has to write there. With MS_BIND the change is to this one mount,
    // so the kept trees inside stay writable if they were.
    for (const auto& folder : hidden_)
        if (::mount(nullptr, folder.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr) != 0) return false;
    // The working directory would still lead to what lies under the mounts.
    return ::chdir("/") == 0;
}

}  // namespace scripts
