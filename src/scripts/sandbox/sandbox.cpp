#include "scripts/sandbox/sandbox.h"

#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <set>

#include "base/error.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "scripts/sandbox/system_calls.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;
using Access = Ruleset::Access;

// Rules list the entries that folders had when the rules were built, so they are cached only briefly.
constexpr std::chrono::seconds kCacheTime{1};

// Through these, a process changes others, such as the one that the system ends first when it lacks memory.
constexpr const char* kKernelFolders[] = {"/proc", "/sys"};

// Through these, root could have its code run outside the sandbox.
constexpr const char* kSystemFolders[] = {"/bin",         "/boot", "/etc", "/lib",           "/lib64",
                                          "/run/systemd", "/sbin", "/usr", "/var/spool/cron"};

// Programs write to these without changing anything.
constexpr const char* kDevices[] = {"/dev/null", "/dev/zero", "/dev/full", "/dev/tty", "/dev/ptmx", "/dev/pts"};

fs::path Resolved(const fs::path& path) {
    std::error_code unreadable;
    const fs::path resolved = fs::weakly_canonical(path, unreadable);
    return unreadable ? path : resolved;
}

// With what an operator has moved elsewhere and linked, such as the logs or the database.
Paths ServerPaths(const fs::path& folder) {
    Paths paths{folder, folder / "conf/app.conf"};
    std::error_code gone;
    for (const auto& entry : fs::directory_iterator(folder, gone)) {
        if (!entry.is_symlink(gone)) continue;
        paths.push_back(entry.path());
        if (entry.path().extension() != ".db") continue;
        for (const char* suffix : {"-wal", "-shm", "-journal"}) paths.push_back(Resolved(entry.path()) += suffix);
    }
    return paths;
}

// A raw disk device gives access to every file.
Paths Disks() {
    Paths disks;
    std::error_code gone;
    for (const auto& entry : fs::directory_iterator("/dev", gone))
        if (fs::is_block_file(entry.symlink_status(gone)) && ::access(entry.path().c_str(), R_OK) == 0)
            disks.push_back(entry.path());
    return disks;
}

// Resolved, and without those that lie in others. A link stays beside its target, so that it can't be replaced.
Paths Outermost(const std::vector<Paths>& lists) {
    std::set<fs::path> sorted;
    for (const Paths& list : lists)
        for (const fs::path& path : list)
            sorted.insert({Resolved(path), Resolved(path.parent_path()) / path.filename()});
    Paths paths;
    for (const fs::path& path : sorted)
        if (paths.empty() || !base::IsWithin(paths.back(), path)) paths.push_back(path);
    return paths;
}

Paths FoldersIn(const Paths& paths) {
    Paths folders;
    std::error_code gone;
    for (const fs::path& path : paths)
        if (fs::is_directory(path, gone)) folders.push_back(path);
    return folders;
}

Paths FilesIn(const Paths& paths) {
    Paths files;
    std::error_code gone;
    for (const fs::path& path : paths)
        if (fs::is_regular_file(fs::symlink_status(path, gone))) files.push_back(path);
    return files;
}

// An operator may have moved the projects' folders to another disk, and stored paths still lead through the link.
std::vector<View::Pair> LinksIn(const fs::path& server_folder) {
    std::vector<View::Pair> links;
    std::error_code gone;
    for (const char* name : {"space", "scratch"})
        if (const fs::path link = server_folder / name; fs::is_symlink(link, gone))
            links.push_back({link, fs::canonical(link, gone)});
    return links;
}

bool IsInTmp(const fs::path& path) { return base::IsWithin("/tmp", path); }

void Hide(View& view, const Paths& folders) {
    view.hidden = Outermost({view.hidden, FoldersIn(folders)});
    std::erase_if(view.fixed, [&](const fs::path& path) {
        return std::ranges::any_of(folders, [&](const fs::path& folder) { return base::IsWithin(folder, path); });
    });
}

// The link in whose place the scripts of a project's system user once worked: "space/1234567".
std::optional<fs::path> EarlierFolderOf(const fs::path& folder) {
    struct stat status {};
    if (::stat(folder.c_str(), &status) != 0 || status.st_uid == 0) return std::nullopt;
    fs::path link = folder.parent_path() / std::to_string(status.st_uid);
    std::error_code gone;
    return fs::is_symlink(link, gone) ? std::optional(std::move(link)) : std::nullopt;
}

}  // namespace

std::optional<fs::path> FindBarrier(const fs::path& path) {
    std::optional<fs::path> barrier;
    std::error_code gone;
    for (const fs::path& way : {path, fs::canonical(path, gone)})
        for (fs::path part = way; part.has_relative_path(); part = part.parent_path())
            if ((fs::status(part, gone).permissions() & fs::perms::others_exec) == fs::perms::none) barrier = part;
    return barrier;
}

Sandbox::Sandbox(const fs::path& server_folder, const Paths& secrets)
    : server_folder_(Resolved(server_folder)),
      server_files_(Outermost({ServerPaths(server_folder), secrets, Disks()})) {
    if (LandlockVersion() == 0) {
        base::log::Warning(
            "This kernel has no Landlock: whoever may run a script can read the server's settings and database, and so "
            "become administrator. See docs/operating.md");
        return;
    }
    if (LandlockVersion() < 6)
        base::log::Warning("This kernel has Landlock {}: scripts can kill the server{}. Linux 6.12 prevents that",
                           LandlockVersion(), LandlockVersion() < 3 ? " and empty its files" : "");
    closed_ = server_files_;
    view_ = {.hidden = FoldersIn(server_files_), .fixed = FilesIn(server_files_), .links = LinksIn(server_folder_)};
    has_mounts_ = PrivateMounts(view_).IsPossible();
    if (has_mounts_) SettleTmp();
    else
        base::log::Warning(
            "This system lets the server make no mounts: scripts that run as its own system user can change the modes "
            "of its files, which the next start restores. See docs/operating.md");
    if (!IsTmpOpen())
        base::log::Warning("Files of the server lie in /tmp, so scripts can't make files directly in it: use $TMPDIR");
    unlistable_ = FoldersIn(closed_);
    Paths system(std::begin(kKernelFolders), std::end(kKernelFolders));
    if (::geteuid() == 0) system.insert(system.end(), std::begin(kSystemFolders), std::end(kSystemFolders));
    unwritable_ = Outermost({closed_, system});
}

// Landlock can't close a folder in /tmp and still let scripts make files beside it. The mounts can, which hide it
// anyway; then the folders on the way to it must not be renamed.
void Sandbox::SettleTmp() {
    if (std::ranges::any_of(view_.fixed, IsInTmp)) return;
    Paths parents;
    for (const fs::path& folder : view_.hidden)
        if (IsInTmp(folder.parent_path())) parents.push_back(folder.parent_path());
    view_.pinned = WithAncestors(parents);
    std::erase_if(closed_, [](const fs::path& path) { return IsInTmp(path.parent_path()); });
}

bool Sandbox::IsClosed(const fs::path& file, const Paths& own) const {
    const auto holds = [&](const fs::path& folder) { return base::IsWithin(folder, file); };
    // What the system tells a process about itself holds the server's secrets.
    return holds("/proc") || (std::ranges::any_of(server_files_, holds) && std::ranges::none_of(own, holds));
}

bool Sandbox::HoldsClosed(const fs::path& folder) const {
    return IsClosed(folder, {}) ||
           std::ranges::any_of(server_files_, [&](const fs::path& file) { return base::IsWithin(folder, file); });
}

bool Sandbox::IsTmpOpen() const { return std::ranges::none_of(closed_, IsInTmp); }

// Another user must be able to reach its folders, also where the server lies below one that only its owner may enter.
View Sandbox::ViewFor(const Paths& own, User user, const std::string& passwd) const {
    View view = view_;
    view.writable = own;
    if (!passwd.empty()) view.files.push_back({"/etc/passwd", passwd});
    const auto barrier = user == User::Another ? FindBarrier(server_folder_) : std::nullopt;
    if (barrier && !has_mounts_)
        base::ThrowInternal("programs that run as other system users can't pass through " + barrier->native() +
                            ": allow it with chmod o+x");
    if (barrier) Hide(view, {*barrier});
    // Where its scripts once had a folder of their own, there is a link to the project's.
    for (const fs::path& folder : own)
        if (const auto earlier = EarlierFolderOf(folder)) view.links.push_back({*earlier, folder});
    return view;
}

std::shared_ptr<const Sandbox::Rules> Sandbox::RulesFor(const Paths& own, User user, const std::string& passwd) {
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(mutex_);
    Cached& cached = cache_[{own, user, passwd}];
    if (cached.rules && cached.expires >= now) return cached.rules;

    const auto rules = std::make_shared<Rules>();
    View view = ViewFor(own, user, passwd);
    if (has_mounts_) rules->mounts.emplace(std::move(view));
    if (LandlockVersion() > 0) {
        Ruleset& ruleset = rules->ruleset.emplace();
        ruleset.AllowAllBut(Access::List, unlistable_);
        ruleset.AllowAllBut(Access::Read, closed_);
        ruleset.AllowAllBut(Access::Write, unwritable_);
        // The embedded interpreters are copies of this program.
        ruleset.Allow(Access::Read, "/proc/self/exe");
        for (const fs::path& folder : own) ruleset.AllowOwn(folder);
    }
    cached = {rules, now + kCacheTime};
    return rules;
}

// Not cached: a file that was made a moment ago must be there.
std::shared_ptr<const Sandbox::Rules> Sandbox::RulesFor(const Paths& own, User user, const std::string& passwd,
                                                        const ReadOnly& read_only) const {
    if (LandlockVersion() == 0)
        base::ThrowInternal("what may change nothing outside its folder can't run: this kernel has no Landlock");
    const auto rules = std::make_shared<Rules>();
    View view = ViewFor(own, user, passwd);
    if (has_mounts_) {
        view.fixed.emplace_back("/");
        view.readable = read_only.folders;
        // Scripts of the same system user keep files there that nobody else may read.
        Hide(view, {"/tmp", "/var/tmp", "/dev/shm"});
        rules->mounts.emplace(std::move(view));
    }
    Ruleset& ruleset = rules->ruleset.emplace();
    ruleset.AllowAllBut(Access::List, FoldersIn(server_files_));
    ruleset.AllowAllBut(Access::Read, server_files_);
    for (const fs::path& folder : read_only.folders) {
        // Scripts could put a link in its place.
        const base::File opened = OpenWithoutLinks(folder.c_str());
        if (!opened.IsOpen()) continue;
        const fs::path place = "/proc/self/fd/" + std::to_string(opened.Number());
        ruleset.Allow(Access::List, place);
        ruleset.AllowIn(Access::Read, place, read_only.closedFiles);
    }
    for (const char* device : kDevices) ruleset.Allow(Access::Write, device);
    for (const fs::path& folder : own) ruleset.AllowOwn(folder);
    return rules;
}

void Sandbox::ForgetOldRules() {
    const std::lock_guard lock(mutex_);
    std::erase_if(cache_,
                  [now = std::chrono::steady_clock::now()](const auto& entry) { return entry.second.expires < now; });
}

bool Sandbox::Rules::Enter() const {
    return (!mounts || mounts->Enter()) && ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
           (!ruleset || ruleset->Enforce());
}

// Root keeps its access to other users' files. Its other capabilities (kernel modules, devices, reading network
// traffic) would bypass Landlock.
bool Sandbox::Rules::DropPrivileges() const {
    __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct sets[2]{};
    if (::syscall(SYS_capget, &header, sets) != 0) return false;
    const std::uint32_t kept = ::geteuid() == 0 ? sets[0].permitted & CAP_TO_MASK(CAP_DAC_OVERRIDE) : 0;
    sets[0] = {.effective = kept, .permitted = kept, .inheritable = 0};
    sets[1] = {};
    return ::syscall(SYS_capset, &header, sets) == 0 && LeaveOtherProcessesAlone();
}

}  // namespace scripts
