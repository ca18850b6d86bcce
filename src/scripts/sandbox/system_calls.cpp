#include "scripts/sandbox/system_calls.h"

#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/ioprio.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <iterator>

namespace scripts {
namespace {

#if defined(__x86_64__)
constexpr std::uint32_t kArchitecture = AUDIT_ARCH_X86_64;
constexpr std::uint32_t kOtherNumbers = 0x40000000;  // of the calls of programs with 32-bit pointers
#elif defined(__aarch64__)
constexpr std::uint32_t kArchitecture = AUDIT_ARCH_AARCH64;
constexpr std::uint32_t kOtherNumbers = 0x80000000;
#else
#error "name this processor's architecture as the kernel's audit does"
#endif

constexpr std::uint32_t kAllow = SECCOMP_RET_ALLOW;
constexpr std::uint32_t kRefuse = SECCOMP_RET_ERRNO | EPERM;
constexpr std::uint32_t kUnknown = SECCOMP_RET_ERRNO | ENOSYS;

constexpr sock_filter Return(std::uint32_t verdict) { return BPF_STMT(BPF_RET | BPF_K, verdict); }
// Of the call's data, whose words are little-endian: all limits and ids that matter fit in the low half.
constexpr sock_filter Load(std::size_t offset) {
    return BPF_STMT(BPF_LD | BPF_W | BPF_ABS, static_cast<std::uint32_t>(offset));
}
constexpr std::size_t Argument(std::size_t at) { return offsetof(seccomp_data, args) + at * sizeof(std::uint64_t); }
constexpr sock_filter SkipUnlessEqual(std::uint32_t value, std::uint8_t count) {
    return BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, 0, count);
}

// A call that names its process in the first argument, where 0 is the caller itself.
#define ONLY_ONESELF(call) \
    SkipUnlessEqual(call, 4), Load(Argument(0)), SkipUnlessEqual(0, 1), Return(kAllow), Return(kRefuse)
// One whose first argument says what the second one names: a process, a group or all of a user.
#define ONLY_ONES_OWN(call, user)                                                                                    \
    SkipUnlessEqual(call, 6), Load(Argument(0)), BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, user, 3, 0), Load(Argument(1)), \
        SkipUnlessEqual(0, 1), Return(kAllow), Return(kRefuse)

constexpr sock_filter kProgram[] = {
    // Calls of another architecture have other numbers.
    Load(offsetof(seccomp_data, arch)),
    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, kArchitecture, 1, 0),
    Return(kUnknown),
    Load(offsetof(seccomp_data, nr)),
    BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, kOtherNumbers, 0, 1),
    Return(kUnknown),
    // Anybody's limits may be read, which is a call without new ones. Of one's own, that of file locks holds the mark
    // of
    // the script.
    SkipUnlessEqual(SYS_prlimit64, 11),
    Load(Argument(2)),
    SkipUnlessEqual(0, 3),
    Load(Argument(2) + sizeof(std::uint32_t)),
    SkipUnlessEqual(0, 1),
    Return(kAllow),
    Load(Argument(0)),
    SkipUnlessEqual(0, 3),
    Load(Argument(1)),
    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, RLIMIT_LOCKS, 1, 0),
    Return(kAllow),
    Return(kRefuse),
    SkipUnlessEqual(SYS_setrlimit, 4),
    Load(Argument(0)),
    SkipUnlessEqual(RLIMIT_LOCKS, 1),
    Return(kRefuse),
    Return(kAllow),
    ONLY_ONESELF(SYS_sched_setaffinity),
    ONLY_ONESELF(SYS_sched_setscheduler),
    ONLY_ONESELF(SYS_sched_setparam),
    ONLY_ONESELF(SYS_sched_setattr),
    ONLY_ONES_OWN(SYS_setpriority, PRIO_USER),
    ONLY_ONES_OWN(SYS_ioprio_set, IOPRIO_WHO_USER),
    Return(kAllow),
};

}  // namespace

bool LeaveOtherProcessesAlone() {
    const sock_fprog program{static_cast<unsigned short>(std::size(kProgram)), const_cast<sock_filter*>(kProgram)};
    return ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

}  // namespace scripts
