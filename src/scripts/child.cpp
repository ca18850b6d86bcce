/*
 * Starts a program in a session of its own and ends it together with its descendants. The
 * constructor prepares paths, arguments, environment and files in a Plan, starts the process with
 * signals blocked, and throws if any step fails. A pidfd then lets others wait for the end. End
 * kills the process group, collects the status and goes after processes that carry the child's
 * mark.
 */
#include "scripts/child.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"
#include "scripts/marks.h"

namespace scripts {
namespace {

// Everything that the new process needs, prepared before it exists.
struct Plan {
    const char* program;
    char* const* arguments;
    char* const* environment;
    const char* folder;  // null: the server's
    // The file at place 0 becomes the new process's descriptor 0, and so on up to count.
    const int* files;
    unsigned count;
    long user;  // -1: the server's
    // The process is killed when the thread that started it ends.
    bool withThread;
    rlimit openFiles;
};

// Until exec the new process borrows this one's memory while the calling thread waits, so it makes plain system calls
// only. The C library's setuid and its like would change this process, too.
[[gnu::noinline]] pid_t Start(const Plan& plan, volatile int& failure) {
    // The caller continues only after exec or _exit, so failure is settled by the time it reads
    // it.
    const pid_t child = ::vfork();
    if (child != 0) return child;
    ::setsid();
    // The sources are numbered from 100, so no copy overwrites one that is still needed. The
    // copies lack the close-on-exec flag and survive exec. Everything from count upwards is closed
    // next.
    for (unsigned file = 0; file < plan.count; ++file) ::dup2(plan.files[file], static_cast<int>(file));
    ::close_range(plan.count, ~0U, 0);
    constexpr rlimit kNone{0, 0};
    ::setrlimit(RLIMIT_CORE, &kNone);
    ::setrlimit(RLIMIT_NOFILE, &plan.openFiles);
    // The user id goes last, because without the server's rights the groups could no longer be
    // changed.
    const bool is_ready = (!plan.folder || ::chdir(plan.folder) == 0) &&
                          (plan.user < 0 || (::syscall(SYS_setgroups, 0, nullptr) == 0 &&
                                             ::syscall(SYS_setresgid, plan.user, plan.user, plan.user) == 0 &&
                                             ::syscall(SYS_setresuid, plan.user, plan.user, plan.user) == 0));
    if (is_ready) {
        // Must follow the change of user, which clears this setting.
        if (plan.withThread) ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        // Exec would keep ignored signals ignored. The reset also comes before unblocking, so that
        // a waiting signal can't run a server's handler in the borrowed memory.
        for (int number = 1; number < NSIG; ++number) ::signal(number, SIG_DFL);
        sigset_t none;
        ::sigemptyset(&none);
        ::sigprocmask(SIG_SETMASK, &none, nullptr);
        ::execve(plan.program, plan.arguments, plan.environment);
    }
    // Reached only if a step above or exec failed. The caller sees the value because the memory is
    // shared.
    failure = errno;
    ::_exit(127);
}

// The pointers lead into texts, which must stay alive and unchanged until exec. The null at the
// end marks the end of the list.
std::vector<char*> Pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    pointers.reserve(texts.size() + 1);
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// The server allows itself very many open files, which slows down programs that look at each possible one.
rlimit UsualOpenFiles() {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // Lowers just the soft limit, so a program that needs more can raise it again. A hard limit of
    // 512 gives 512.
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 1024);
    return limit;
}

}  // namespace

std::optional<std::string> FindProgram(const std::string& name) {
    const auto can_run = [](const std::string& path) {
        struct stat status {};
        return ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && ::access(path.c_str(), X_OK) == 0;
    };
    // A name with a slash is a path and isn't looked up in the folders.
    if (name.find('/') != std::string::npos) return can_run(name) ? std::optional(name) : std::nullopt;
    const char* variable = std::getenv("PATH");
    std::string_view folders = variable ? variable : "/usr/local/bin:/usr/bin:/bin";
    while (!folders.empty()) {
        const std::size_t end = std::min(folders.find(':'), folders.size());
        const std::string path = std::string(folders.substr(0, end)) + "/" + name;
        // Empty entries, as in "/a::/b", are skipped instead of meaning the current folder.
        if (end > 0 && can_run(path)) return path;
        folders.remove_prefix(std::min(end + 1, folders.size()));
    }
    return std::nullopt;
}

Child::Child(const Command& command, const std::vector<std::string>& environment, std::initializer_list<int> files,
             Life life)
    : mark_(base::RandomHex(16)) {
    const auto program = FindProgram(command.arguments.at(0));
    if (!program) throw base::Error(base::codes::kInternal, command.arguments[0] + " is not installed");

    // Exec takes pointers to writable text, so it gets copies, which live until the process has
    // started.
    std::vector<std::string> arguments = command.arguments;
    std::vector<std::string> variables = environment;
    variables.push_back(std::string(kMarkVariable) + "=" + mark_);
    if (command.user) {
        // Drops the server's HOME first, so the variable isn't there twice.
        std::erase_if(variables, [](const std::string& variable) { return variable.starts_with("HOME="); });
        variables.push_back("HOME=" + command.folder);
    }
    const auto argument_pointers = Pointers(arguments);
    const auto variable_pointers = Pointers(variables);
    // Out of the way of the low numbers to which they go.
    const File null(::open("/dev/null", O_RDWR | O_CLOEXEC));
    std::vector<File> held;
    std::vector<int> numbers;
    for (const int file : files) {
        // A negative number stands for /dev/null. The flag keeps these copies out of programs that
        // other threads start meanwhile.
        held.emplace_back(::fcntl(file < 0 ? null.Number() : file, F_DUPFD_CLOEXEC, 100));
        numbers.push_back(held.back().Number());
    }
    const Plan plan{.program = program->c_str(),
                    .arguments = argument_pointers.data(),
                    .environment = variable_pointers.data(),
                    .folder = command.folder.empty() ? nullptr : command.folder.c_str(),
                    .files = numbers.data(),
                    .count = static_cast<unsigned>(numbers.size()),
                    .user = command.user ? static_cast<long>(*command.user) : -1,
                    .withThread = life == Life::WithThread,
                    .openFiles = UsualOpenFiles()};

    sigset_t all;
    // While the new process borrows this memory, no signal handler may run in it.
    sigset_t before;
    ::sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    volatile int failure = 0;
    id_ = Start(plan, failure);
    const int reason = id_ < 0 ? errno : failure;
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (reason != 0) {
        // The process has already given up, and waiting for it keeps it from staying as a zombie.
        if (id_ > 0) ::waitpid(id_, nullptr, 0);
        throw base::Error(base::codes::kInternal, "can't start " + *program + ": " + std::strerror(reason));
    }
    ending_ = File(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
    if (ending_.Number() >= 0) return;
    // A constructor that throws gets no destructor call, so the running process must be ended
    // here.
    End();
    throw base::Error(base::codes::kInternal, "can't watch " + *program);
}

int Child::End() {
    // Already ended: a repeated call returns the same status and kills nothing.
    if (id_ < 0) return status_;
    ::kill(-id_, SIGKILL);
    // Waiting comes after the kill, since the number can't be given to another process before the
    // child is collected.
    while (::waitpid(id_, &status_, 0) < 0 && errno == EINTR) {
    }
    id_ = -1;
    // Descendants that opened a session of their own escape the kill of the group, but normally
    // inherit the mark.
    EndMarked(mark_);
    return status_;
}

}  // namespace scripts
