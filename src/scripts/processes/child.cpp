/*
 * Starts a program in a session of its own and later ends it together with what it has started.
 * The constructor finds the program and gathers pointers and numbers in a Plan, with which Start
 * sets up a vforked process and calls execve. A failure comes back through memory that both
 * processes share until then. A started process goes to the tracker, and a pidfd then tells of its
 * end. End stops, kills and reaps it, and may be called again, since it resets `id_` and keeps the
 * status.
 */
#include "scripts/processes/child.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <boost/algorithm/string/split.hpp>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>

#include "base/error.h"
#include "base/reason.h"
#include "scripts/sandbox/sandbox.h"

namespace scripts {
namespace {

constexpr const char* kTooLong = "the parameters are too long for a command line: hand them over as files";
constexpr const char* kZeroByte = "a parameter holds a zero byte, which a command line can't: hand it over as a file";
// The kernel takes no longer text, with the zero byte at its end.
constexpr std::size_t kMaxArgumentBytes = std::size_t(128) << 10;

// Everything that the new process needs, prepared before it exists.
struct Plan {
    // These pointers are borrowed: the texts, vectors and rules behind them belong to the
    // constructor of Child and must stay unchanged until Start returns.
    const char* program;
    char* const* arguments;
    char* const* environment;
    const char* folder;  // null: the server's
    const int* files;
    unsigned count;
    long user;  // and its group; -1: the server's
    rlimit openFiles;
    rlimit mark;                  // but for the pid
    const Sandbox::Rules* rules;  // null: none
};

// Until exec the new process shares this one's memory while the calling thread waits, so it makes plain system calls
// only. The C library's setuid and similar functions would change this process, too.
[[gnu::noinline]] pid_t Start(const Plan& plan, volatile int& failure) {
    // The parent goes on only when the child has called execve or _exit, so `failure` is final by
    // then. A negative result goes back with errno still set.
    const pid_t child = ::vfork();
    if (child != 0) return child;
    // The pid is known only here, so it is put into the soft limit last; its bits in `plan.mark`
    // must be zero. Limits pass on to descendants through fork and exec, so they carry the same
    // mark, which LimitOfLocks can read from /proc.
    const rlimit mark{plan.mark.rlim_cur | static_cast<rlim_t>(::getpid()), plan.mark.rlim_max};
    const bool is_marked = ::setrlimit(RLIMIT_LOCKS, &mark) == 0;
    ::setsid();
    // While the descriptor of the rules is still open.
    const bool is_confined = !plan.rules || plan.rules->Enter();
    // The sources are numbered 100 or higher, so no dup2 overwrites one that is still needed. The
    // copies lose their close-on-exec flag. With three files, close_range then closes everything
    // from 3 on, the sources included.
    for (unsigned file = 0; file < plan.count; ++file) ::dup2(plan.files[file], static_cast<int>(file));
    ::close_range(plan.count, ~0U, 0);
    // The hard limit is zero, too, so that the program can't simply turn core dumps on again.
    constexpr rlimit kNone{0, 0};
    ::setrlimit(RLIMIT_CORE, &kNone);
    ::setrlimit(RLIMIT_NOFILE, &plan.openFiles);
    // The order matters: the folder is entered with the server's rights, and the groups change
    // before the user, because the right to change them goes with the user. Setting the real,
    // effective and saved ids together leaves no way back. The first step that fails skips the
    // rest, and the program isn't run with half of its restrictions.
    const bool is_ready = is_marked && is_confined && (!plan.folder || ::chdir(plan.folder) == 0) &&
                          (plan.user < 0 || (::syscall(SYS_setgroups, 0, nullptr) == 0 &&
                                             ::syscall(SYS_setresgid, plan.user, plan.user, plan.user) == 0 &&
                                             ::syscall(SYS_setresuid, plan.user, plan.user, plan.user) == 0)) &&
                          (!plan.rules || plan.rules->DropPrivileges());
    if (is_ready) {
        // Exec resets handlers but keeps ignored signals and the mask, so both are reset here. The
        // handlers go first: once signals are unblocked, one of them would run in the parent's
        // memory.
        for (int number = 1; number < NSIG; ++number) ::signal(number, SIG_DFL);
        sigset_t none;
        ::sigemptyset(&none);
        ::sigprocmask(SIG_SETMASK, &none, nullptr);
        ::execve(plan.program, plan.arguments, plan.environment);
    }
    // Reached when a step has failed or execve has returned. The parent reads this from the shared
    // memory; _exit rather than exit, which would run the parent's exit handlers and flush its
    // buffers.
    failure = errno;
    ::_exit(127);
}

// The result points into `texts`, which must neither change nor go away while it is used. It ends
// with the null that execve expects, so two texts give three pointers.
std::vector<char*> Pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    pointers.reserve(texts.size() + 1);
    for (std::string& text : texts) {
        CheckArgument(text);
        pointers.push_back(text.data());
    }
    pointers.push_back(nullptr);
    return pointers;
}

// The server raises its limit of open files, which would slow down programs that loop over all possible descriptors.
rlimit UsualOpenFiles() {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // A hard limit of 4096 gives 1024, one of 512 stays 512. The hard limit is kept, so a program
    // that needs more files can raise its own limit.
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 1024);
    return limit;
}

// The caller must hold the result until Start has returned, since the Plan has just a plain
// pointer to it.
std::shared_ptr<const Sandbox::Rules> RulesFor(const Command& command) {
    if (!command.sandbox) return nullptr;
    return command.readOnly
               ? command.sandbox->RulesFor(command.ownFolders, command.User(), command.passwd, *command.readOnly)
               : command.sandbox->RulesFor(command.ownFolders, command.User(), command.passwd);
}

[[noreturn]] void RefuseLength() { base::ThrowInternal(kTooLong, base::Because("long_parameter").At("params")); }

[[noreturn]] void FailToStart(const std::string& program, int reason) {
    // Although CheckArgument has passed each text, the arguments and variables together can still
    // exceed what the kernel takes.
    if (reason == E2BIG) RefuseLength();
    throw base::Error(base::codes::kInternal, "can't start " + program + ": " + std::strerror(reason));
}

std::vector<std::string> SearchPath() {
    const char* const variable = std::getenv("PATH");
    std::vector<std::string> folders;
    boost::split(folders, variable ? variable : "/usr/local/bin:/usr/bin:/bin", [](char c) { return c == ':'; });
    // An empty entry would mean the current folder to a shell. "/usr/bin::/bin" gives two folders.
    std::erase(folders, "");
    return folders;
}

// Without the folders that only the server's user may enter: shells would say "Permission denied" of any program that
// they don't find.
const std::string& SearchPathOfOthers() {
    // Worked out at the first call and kept: later changes of PATH or of a folder's permissions
    // don't show here, while FindProgram reads PATH anew.
    static const std::string path = [] {
        std::vector<std::string> folders = SearchPath();
        std::erase_if(folders, [](const std::string& folder) { return FindBarrier(folder).has_value(); });
        return fmt::format("{}", fmt::join(folders, ":"));
    }();
    return path;
}

}  // namespace

void CheckArgument(std::string_view text) {
    if (text.find('\0') != std::string_view::npos)
        base::ThrowInvalid(kZeroByte, base::Because("other").At("params").Quoting(kZeroByte));
    // A text of exactly 131072 bytes is refused, because its zero byte would make it one too long.
    // For a variable, the name and the "=" count as well.
    if (text.size() >= kMaxArgumentBytes) RefuseLength();
}

Sandbox::User Command::User() const {
    return user && *user != ::geteuid() ? Sandbox::User::Another : Sandbox::User::Server;
}

// A name with a slash is taken as a path and not searched for. Otherwise the first match in the
// order of PATH wins; for another user, a match behind a barrier is passed over and the search
// goes on.
std::optional<std::string> FindProgram(const std::string& name, Sandbox::User user) {
    const auto can_run = [](const std::string& path) {
        struct stat status {};
        // Folders usually have the execute bit, too, so the check for a regular file is needed.
        return ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && ::access(path.c_str(), X_OK) == 0;
    };
    if (name.find('/') != std::string::npos) return can_run(name) ? std::optional(name) : std::nullopt;
    for (const std::string& folder : SearchPath()) {
        const std::string path = folder + "/" + name;
        if (can_run(path) && (user == Sandbox::User::Server || !FindBarrier(path))) return path;
    }
    return std::nullopt;
}

Child::Child(const Command& command, Environment environment, std::initializer_list<int> files, ProcessTracker& tracker)
    : tracker_(tracker) {
    // An empty argument list throws from at(0), so the plain index below is in range.
    const auto program = FindProgram(command.arguments.at(0), command.User());
    if (!program)
        base::ThrowInternal(command.arguments[0] + " is not installed",
                            base::OnPages("external_servers.missing").With("program", command.arguments[0]));

    std::vector<std::string> arguments = command.arguments;
    if (command.User() == Sandbox::User::Another) environment["PATH"] = SearchPathOfOthers();
    // After PATH has been set, so that a command's own PATH wins over both the default and the
    // trimmed one.
    for (const auto& [name, value] : command.variables) environment[name] = value;
    std::vector<std::string> variables;
    for (const auto& [name, value] : environment) variables.push_back(name + "=" + value);
    const auto argument_pointers = Pointers(arguments);
    const auto variable_pointers = Pointers(variables);
    // Moves the descriptors above the low numbers to which they will be duplicated.
    const base::File null(::open("/dev/null", O_RDWR | O_CLOEXEC));
    // Owns the copies until the constructor ends. Without them, {7, 1, 0} would go wrong:
    // duplicating 7 to 0 would destroy the old 0 before it could become 2.
    std::vector<base::File> held;
    std::vector<int> numbers;
    for (const int file : files) {
        held.emplace_back(::fcntl(file < 0 ? null.Number() : file, F_DUPFD_CLOEXEC, 100));
        if (!held.back().IsOpen()) FailToStart(*program, errno);
        numbers.push_back(held.back().Number());
    }
    const auto rules = RulesFor(command);
    const Plan plan{.program = program->c_str(),
                    .arguments = argument_pointers.data(),
                    .environment = variable_pointers.data(),
                    .folder = command.folder.empty() ? nullptr : command.folder.c_str(),
                    .files = numbers.data(),
                    .count = static_cast<unsigned>(numbers.size()),
                    .user = command.user ? static_cast<long>(*command.user) : -1,
                    .openFiles = UsualOpenFiles(),
                    .mark = LimitForMark(),
                    .rules = rules.get()};

    // With signals blocked, no handler of the server can run in the child while it uses this
    // memory.
    sigset_t all;
    sigset_t before;
    ::sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    volatile int failure = 0;
    id_ = Start(plan, failure);
    // Zero means that execve has succeeded. Read before the mask is restored, since a handler that
    // was held up could change errno.
    int reason = id_ < 0 ? errno : failure;
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (reason == 0) {
        tracker_.Enter(id_);
        // The process isn't reaped yet, so its pid can't have passed to another one.
        ending_ = base::File(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
        if (ending_.IsOpen()) return;
        reason = errno;
    }
    // A constructor that throws gets no destructor call, so a process that exists must be ended
    // here. Without one, this does nothing.
    End();
    FailToStart(*program, reason);
}

bool Child::HasEnded() const {
    pollfd ending{Ending(), POLLIN, 0};
    // Polls without waiting and doesn't reap, so the status stays there for End.
    return id_ < 0 || ::poll(&ending, 1, 0) > 0;
}

int Child::End() {
    // -1 marks a process that never started or is already reaped; after reaping, its number could
    // belong to a stranger and must not be killed.
    if (id_ < 0) return status_;
    // Its processes can't start others while they are listed.
    ::kill(-id_, SIGSTOP);
    tracker_.End(id_);
    ::kill(-id_, SIGKILL);
    ::kill(id_, SIGKILL);  // the thread sanitiser's vfork doesn't wait until the process has its session
    // Until this succeeds the pid stays reserved, which is why the kills come before it. A process
    // that had already ended keeps its own status.
    while (::waitpid(id_, &status_, 0) < 0 && errno == EINTR) {
    }
    id_ = -1;
    return status_;
}

}  // namespace scripts
