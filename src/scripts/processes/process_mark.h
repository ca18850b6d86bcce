#pragma once

#include <sys/resource.h>
#include <sys/types.h>

#include <cstdint>
#include <optional>

namespace scripts {

// To which script a process belongs, and to which server. The mark stands where the kernel hands it on to whatever a
// process starts, however that hides its origin: in the limit of file locks, which Linux has ignored since 2.4. A
// script can't change it (scripts/sandbox/system_calls.h).
struct ProcessMark {
    struct Server {
        std::uint64_t process = 0;  // its pid, with the namespace to which that belongs
        std::uint64_t start = 0;    // of that process

        auto operator<=>(const Server&) const = default;
    };

    Server server;
    pid_t script = 0;  // its first process
};

const ProcessMark::Server& ThisServer();
// False also for one whose pids aren't seen from here.
bool HasGone(const ProcessMark::Server& server);

// The limit of what this server starts: the new process adds its own pid to `rlim_cur`.
rlimit LimitForMark();
// Nothing for a process that belongs to no script.
std::optional<ProcessMark> MarkOf(pid_t process);

}  // namespace scripts
