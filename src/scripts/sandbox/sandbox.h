#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>

#include "base/workers.h"
#include "scripts/sandbox/landlock.h"
#include "scripts/sandbox/private_mounts.h"

namespace scripts {

// For a child that may change nothing but its own folders: what it may read of the server's.
struct ReadOnly {
    Paths folders;
    Paths closedFiles;  // that lie directly in one of these

    bool operator==(const ReadOnly&) const = default;
};

// The outermost part of a path that not every system user may pass, or run. Nothing when there is none.
std::optional<std::filesystem::path> FindBarrier(const std::filesystem::path& path);

// Shuts a child out of the server's files and process, and leaves it the rest of the machine. Every Command that runs
// users' code names one.
class Sandbox {
public:
    // `secrets` are files and folders outside the server's folder that are closed, too; they need not exist. Logs a
    // warning where the system can't give all of that.
    Sandbox(const std::filesystem::path& server_folder, const Paths& secrets);

    // Under whose rights a child runs.
    enum class User { Server, Another };

    // The restrictions that a child applies to itself between fork and exec. Both steps make only system calls; on
    // false, errno tells why.
    struct Rules {
        bool Enter() const;           // first, with the server's rights
        bool DropPrivileges() const;  // last

        std::optional<PrivateMounts> mounts;
        std::optional<Ruleset> ruleset;
    };
    // `own` are folders within the closed ones, named without links, that stay open to this child. `passwd` is what it
    // sees as /etc/passwd: "" for the system's. Throws Error where the system can't give that.
    std::shared_ptr<const Rules> RulesFor(const Paths& own, User user, const std::string& passwd);
    std::shared_ptr<const Rules> RulesFor(const Paths& own, User user, const std::string& passwd,
                                          const ReadOnly& read_only) const;

    // Whether a file, named without links, is closed to all children but those that own one of these folders. Holds on
    // any kernel.
    bool IsClosed(const std::filesystem::path& file, const Paths& own) const;
    // Whether somebody who reaches all of a folder, named without links, would reach what is closed.
    bool HoldsClosed(const std::filesystem::path& folder) const;

    // False when closed paths lie in /tmp, so that children can't make files directly in it.
    bool IsTmpOpen() const;

private:
    struct Cached {
        std::shared_ptr<const Rules> rules;
        std::chrono::steady_clock::time_point expires;
    };

    void SettleTmp();
    void ForgetOldRules();
    View ViewFor(const Paths& own, User user, const std::string& passwd) const;

    const std::filesystem::path server_folder_;
    const Paths server_files_;  // and other secrets
    View view_;                 // of the mounts that all children get
    bool has_mounts_ = false;
    Paths closed_;  // by Landlock
    Paths unlistable_;
    Paths unwritable_;
    std::mutex mutex_;
    std::map<std::tuple<Paths, User, std::string>, Cached> cache_;
    // Rules keep the space of deleted files that they name, so none is held for longer than it serves.
    base::PeriodicTask tidying_{"forget rules of scripts", std::chrono::seconds(10),
                                [this](const std::stop_token&) { ForgetOldRules(); }};
};

}  // namespace scripts
