#include "scripts/processes/worker_confinement.h"

#include <grp.h>
#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstring>
#include <vector>

#include "base/error.h"
#include "scripts/sandbox/landlock.h"
#include "scripts/sandbox/system_calls.h"

namespace scripts::worker {
namespace {

// Libraries load others when they first need them, such as those for the encodings of texts.
constexpr const char* kLibraries[] = {"/lib", "/usr/lib", "/etc/ld.so.cache"};

// "nobody", who owns no file.
constexpr uid_t kNobody = 65534;

// Landlock doesn't govern these. The server's own files belong to this process's user where that isn't root.
constexpr int kChangesOfModes[] = {
#ifdef SYS_chmod
    SYS_chmod,
#endif
    SYS_fchmod, SYS_fchmodat,
    452,  // fchmodat2, which is newer than the headers of Debian 12
};
// The second one carries out calls that no filter sees.
constexpr int kNetwork[] = {SYS_socket, SYS_io_uring_setup};
constexpr int kPrograms[] = {SYS_execve, SYS_execveat};

void Check(bool has_worked) {
    if (!has_worked) throw base::Error(base::codes::kInternal, "can't confine a worker process", std::strerror(errno));
}

void CloseFiles(const Needs& needs) {
    if (LandlockVersion() == 0) return;  // the server's log warns of such a kernel
    Ruleset rules;
    for (const char* path : kLibraries) rules.Allow(Ruleset::Access::Read, path);
    for (const char* path : needs.files)
        for (const auto access : {Ruleset::Access::Read, Ruleset::Access::List}) rules.Allow(access, path);
    Check(rules.Enforce());
}

// In some containers root can't become another user. There it only loses its capabilities.
void LeaveRoot() {
    if (::geteuid() == 0 && ::setgroups(0, nullptr) == 0 && ::setresgid(kNobody, kNobody, kNobody) == 0)
        Check(::setresuid(kNobody, kNobody, kNobody) == 0 || errno == EINVAL || errno == EPERM);
    __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    const __user_cap_data_struct none[2]{};
    Check(::syscall(SYS_capset, &header, none) == 0);
}

void RefuseCalls(const Needs& needs) {
    // This one also refuses calls by the numbers of other architectures.
    Check(LeaveOtherProcessesAlone());
    std::vector<sock_filter> program{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    const auto refuse = [&](const auto& calls) {
        for (const int call : calls) {
            program.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<unsigned>(call), 0, 1));
            program.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM));
        }
    };
    refuse(kChangesOfModes);
    if (!needs.network) refuse(kNetwork);
    if (!needs.programs) refuse(kPrograms);
    program.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog filter{static_cast<unsigned short>(program.size()), program.data()};
    Check(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0);
}

}  // namespace

void Confine(const Needs& needs) {
    Check(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0);
    CloseFiles(needs);
    LeaveRoot();
    RefuseCalls(needs);
}

}  // namespace scripts::worker
