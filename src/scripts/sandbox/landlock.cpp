/*
 * Builds a Landlock ruleset through bare system calls and applies it to the process. The
 * constructor declares which rights are restricted, and from then on each is denied except where a
 * rule grants it. The Allow methods turn paths into open descriptors, and the last Add makes a
 * rule of each. Enforce comes after them, as rules added later don't reach a process that is
 * already restricted.
 */
#include "scripts/sandbox/landlock.h"

#include <fcntl.h>
#include <linux/landlock.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <set>

#include "base/error.h"
#include "base/files/paths.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

// Newer than the headers of Debian 12.
struct Attributes {
    std::uint64_t handledFiles = 0;
    // Stays 0, so the ruleset leaves TCP connections alone.
    std::uint64_t handledNetwork = 0;
    std::uint64_t scoped = 0;
};
constexpr std::uint64_t kTruncate = 1U << 14;
constexpr std::uint64_t kScopeAbstractSockets = 1U << 0;
constexpr std::uint64_t kScopeSignals = 1U << 1;

constexpr std::uint64_t kList = LANDLOCK_ACCESS_FS_READ_DIR;
constexpr std::uint64_t kRead = LANDLOCK_ACCESS_FS_EXECUTE | LANDLOCK_ACCESS_FS_READ_FILE;
// The rights that a rule for something other than a folder may name.
constexpr std::uint64_t kForFiles =
    LANDLOCK_ACCESS_FS_EXECUTE | LANDLOCK_ACCESS_FS_READ_FILE | LANDLOCK_ACCESS_FS_WRITE_FILE | kTruncate;

std::uint64_t KnownRights() {
    // Sets all bits up to MAKE_SYM, the highest right of version 1. Later rights need the version
    // checks, because the kernel refuses a ruleset that names a right it doesn't know.
    std::uint64_t rights = (LANDLOCK_ACCESS_FS_MAKE_SYM << 1) - 1;
    if (LandlockVersion() >= 2) rights |= LANDLOCK_ACCESS_FS_REFER;
    if (LandlockVersion() >= 3) rights |= kTruncate;
    return rights;
}

std::uint64_t RightsOf(Ruleset::Access access) {
    // Write is whatever List and Read leave over, so it doesn't include reading; AllowOwn
    // therefore adds all three.
    if (access == Ruleset::Access::List) return kList;
    return access == Ruleset::Access::Read ? kRead : KnownRights() & ~(kList | kRead);
}

}  // namespace

base::File OpenWithoutLinks(const char* path) {
    // Refuses a link in any part of the path, whereas O_NOFOLLOW looks at the last part alone.
    const open_how how{.flags = O_PATH | O_CLOEXEC, .resolve = RESOLVE_NO_SYMLINKS};
    return base::File(static_cast<int>(::syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how)));
}

int LandlockVersion() {
    static const long version = ::syscall(SYS_landlock_create_ruleset, nullptr, 0, LANDLOCK_CREATE_RULESET_VERSION);
    return static_cast<int>(std::max(version, 0L));
}

Ruleset::Ruleset() {
    // An older kernel accepts this longer structure only while the fields it doesn't know are 0,
    // hence the version check for the scopes.
    const Attributes attributes{.handledFiles = KnownRights(),
                                .scoped = LandlockVersion() >= 6 ? kScopeAbstractSockets | kScopeSignals : 0};
    file_ = base::File(static_cast<int>(::syscall(SYS_landlock_create_ruleset, &attributes, sizeof attributes, 0)));
    if (!file_.IsOpen())
        throw base::Error(base::codes::kInternal, "can't make the script's sandbox", std::strerror(errno));
}

void Ruleset::Allow(Access access, const fs::path& path) { Add(access, path, 0); }

void Ruleset::AllowAllBut(Access access, const Paths& excepted) {
    if (excepted.empty()) return Allow(access, "/");
    // For /srv/data/x these are /srv/data, /srv and "/". Rules then go to what lies beside srv,
    // beside data and beside x.
    std::set<fs::path> ancestors;
    for (fs::path path : excepted)
        while (path.has_relative_path()) ancestors.insert(path = path.parent_path());
    const std::set<fs::path> left_out(excepted.begin(), excepted.end());
    for (const fs::path& folder : ancestors) {
        // With /a and /a/b/c both excepted, going through /a/b would allow the neighbours of c,
        // although /a covers them.
        if (std::ranges::any_of(excepted, [&](const fs::path& path) { return base::IsWithin(path, folder); })) continue;
        std::error_code unreadable;
        for (fs::directory_iterator entry(folder, unreadable), end; entry != end; entry.increment(unreadable))
            if (!ancestors.contains(entry->path()) && !left_out.contains(entry->path()))
                Add(access, entry->path(), O_NOFOLLOW);  // a link may lead to an excepted path
    }
}

void Ruleset::AllowIn(Access access, const fs::path& folder, const Paths& excepted) {
    std::error_code unreadable;
    for (fs::directory_iterator entry(folder, unreadable), end; entry != end; entry.increment(unreadable)) {
        const std::string name = entry->path().filename();
        // Compares beginnings of names: for an excepted "db", "db.tmp" is left out, and so is
        // "db2".
        const auto is_version = [&](const fs::path& file) { return name.starts_with(file.filename().native()); };
        if (std::ranges::none_of(excepted, is_version)) Add(access, entry->path(), O_NOFOLLOW);
    }
}

void Ruleset::AllowOwn(const fs::path& folder) {
    // One descriptor serves all three rules, so they hold for the same folder even if the path is
    // replaced meanwhile.
    const base::File file = OpenWithoutLinks(folder.c_str());
    for (const Access access : {Access::List, Access::Read, Access::Write}) Add(access, file);
}

void Ruleset::Add(Access access, const fs::path& path, int open_flags) {
    // O_PATH with O_NOFOLLOW opens a link itself instead of failing; the other Add recognizes it
    // and makes no rule.
    Add(access, base::File(::open(path.c_str(), O_PATH | O_CLOEXEC | open_flags)));
}

// A rule that can't be added allows less, never more.
void Ruleset::Add(Access access, const base::File& file) {
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0 || S_ISLNK(status.st_mode)) return;
    // The kernel rejects folder rights in a rule for a file. List on a file leaves no right at
    // all, and such a rule is refused.
    const landlock_path_beneath_attr rule{
        .allowed_access = S_ISDIR(status.st_mode) ? RightsOf(access) : RightsOf(access) & kForFiles,
        .parent_fd = file.Number()};
    ::syscall(SYS_landlock_add_rule, file_.Number(), LANDLOCK_RULE_PATH_BENEATH, &rule, 0);
}

// The kernel demands no_new_privs or CAP_SYS_ADMIN for this, which the caller has to see to.
bool Ruleset::Enforce() const { return ::syscall(SYS_landlock_restrict_self, file_.Number(), 0) == 0; }

}  // namespace scripts
