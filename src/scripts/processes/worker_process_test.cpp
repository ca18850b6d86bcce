/*
 * Plays both sides of a worker in one program. WorkerProcess starts a copy of the running binary,
 * and a function that runs before main turns that copy into the worker, while a start without a
 * job's name goes on to the tests. The tests' side sends the path of a file, and the copy tries a
 * row of acts and answers with the names of those that worked.
 */
#include "scripts/processes/worker_process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "base/error.h"

namespace scripts {
namespace {

constexpr std::string_view kModest = "--worker-without-needs";
constexpr std::string_view kNeedy = "--worker-with-needs";
constexpr const char* kFiles[] = {"/tmp", "/bin", "/usr/bin"};
constexpr std::int64_t kMemory = std::int64_t(200) << 20;

pid_t Start(const char* program, const char* argument) {
    pid_t child = 0;
    char* arguments[] = {const_cast<char*>(program), const_cast<char*>(argument), nullptr};
    return ::posix_spawn(&child, program, nullptr, nullptr, arguments, nullptr) == 0 ? child : 0;
}

bool CanStart(const char* program) {
    const pid_t child = Start(program, nullptr);
    int status = -1;
    return child && ::waitpid(child, &status, 0) == child && status == 0;
}

// What code that has taken over a worker could do. The file may be read by everybody.
std::string Attack(const char* file) {
    std::string done;
    const auto attempt = [&](const char* what, bool works) {
        if (works) done += std::string(done.empty() ? "" : ", ") + what;
    };
    attempt("read", ::open(file, O_RDONLY) >= 0);
    attempt("write", ::open(file, O_WRONLY) >= 0);
    attempt("change the mode", ::chmod(file, 0666) == 0);
    attempt("connect", ::socket(AF_INET, SOCK_STREAM, 0) >= 0);
    attempt("start a program", CanStart("/bin/true"));
    attempt("be root", ::geteuid() == 0 || ::seteuid(0) == 0);
    return done;
}

// The constructor attribute makes this run before main, so a copy serves its one job and exits
// without reaching the tests. The first argument is the program's name and is dropped, because
// Begin compares the job with the front of the rest.
[[gnu::constructor]] void ServeAsWorker(int count, char** all) {
    const auto arguments = std::span<const char* const>(all, static_cast<std::size_t>(count)).subspan(1);
    if (!worker::Begin(arguments, kModest) &&
        !worker::Begin(arguments, kNeedy, {.files = kFiles, .network = true, .programs = true}))
        return;
    const std::string file = worker::Receive();
    // Without a path, the worker kills itself while the program it started still sleeps for 100
    // seconds. The error can come at once only if that program doesn't hold the socket open.
    if (file.empty() && Start("/bin/sleep", "100")) ::raise(SIGKILL);
    worker::Send(Attack(file.c_str()));
    ::_exit(0);
}

std::string Ask(std::string_view job, std::string_view text) {
    WorkerProcess process(job, kMemory);
    process.Send(text);
    return process.Receive("the work", std::chrono::steady_clock::now() + std::chrono::seconds(20), {});
}

TEST(WorkerProcess, ReachesNoMoreThanItNeeds) {
    char file[] = "/tmp/worker-XXXXXX";
    const base::File made(::mkstemp(file));
    // mkstemp makes the file with mode 0600, which a worker that has become another user couldn't
    // read.
    ASSERT_EQ(::fchmod(made.Number(), 0644), 0);
    EXPECT_EQ(Ask(kModest, file), "");
    EXPECT_EQ(Ask(kNeedy, file), "read, connect, start a program");
    ::unlink(file);
}

// As by the limit of its computing time.
TEST(WorkerProcess, TellsAtOnceThatItWasKilled) {
    try {
        Ask(kNeedy, "");
        FAIL() << "it goes on";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "the work takes too much of the server's time");
    }
}

}  // namespace
}  // namespace scripts
