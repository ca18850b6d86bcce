/*
 * Packs the identity of a server and its script into the two values of a resource limit, and takes
 * it apart again. A server is a pid with its namespace, plus the start time that tells it from a
 * later process with the same pid. LimitForMark writes what MarkOf reads, so the shifts and masks
 * of both must change together.
 */
#include "scripts/processes/process_mark.h"

#include <sys/stat.h>
#include <unistd.h>

#include "scripts/processes/proc.h"

namespace scripts {
namespace {

// The kernel has no higher pid than 2^22.
constexpr int kBitsOfPid = 22;
constexpr std::uint64_t kPid = (std::uint64_t(1) << kBitsOfPid) - 1;
// Set in the upper limit only, which may not be lower than the other.
constexpr std::uint64_t kUpper = std::uint64_t(1) << 63;

std::uint64_t Namespace() {
    static const std::uint64_t number = [] {
        struct stat status {};
        ::stat("/proc/self/ns/pid", &status);
        // Keeping 32 bits makes namespace and pid fill 54 bits together, which leaves bit 63 free
        // for kUpper.
        return std::uint64_t(status.st_ino) & ~std::uint32_t(0);
    }();
    return number;
}

}  // namespace

const ProcessMark::Server& ThisServer() {
    static const ProcessMark::Server server{
        .process = Namespace() << kBitsOfPid | static_cast<std::uint64_t>(::getpid()),
        .start = InfoOf(::getpid()).value_or(ProcessInfo()).start};
    return server;
}

bool HasGone(const ProcessMark::Server& server) {
    if (server.process >> kBitsOfPid != Namespace()) return false;
    const auto info = InfoOf(static_cast<pid_t>(server.process & kPid));
    return !info || info->hasEnded || info->start != server.start;
}

rlimit LimitForMark() {
    return {.rlim_cur = ThisServer().start << kBitsOfPid, .rlim_max = kUpper | ThisServer().process};
}

std::optional<ProcessMark> MarkOf(pid_t process) {
    const auto limit = LimitOfLocks(process);
    if (!limit || limit->rlim_max < kUpper) return std::nullopt;
    return ProcessMark{.server = {.process = limit->rlim_max & ~kUpper, .start = limit->rlim_cur >> kBitsOfPid},
                       .script = static_cast<pid_t>(limit->rlim_cur & kPid)};
}

}  // namespace scripts
