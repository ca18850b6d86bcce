#include "scripts/interpreter.h"

#include <grp.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <optional>
#include <thread>

#include "base/error.h"
#include "scripts/file.h"
#include "scripts/frames.h"
#include "scripts/javascript.h"
#include "scripts/lua.h"
#include "scripts/marks.h"

namespace scripts {
namespace {

bool Answer(Returned returned) {
    returned.memory = ResidentMemory(::getpid());
    const std::string text = json::Text(json::ToValue(returned));
    if (text.size() <= kMostInFrame) return SendFrame(kJobs, text);
    return SendFrame(kJobs, json::Text(json::ToValue(Returned{.error = "the script returned too much"})));
}

bool BecomeUser(std::int64_t user) {
    if (user < 0) return true;
    const auto id = static_cast<uid_t>(user);
    return ::setgroups(0, nullptr) == 0 && ::setresgid(id, id, id) == 0 && ::setresuid(id, id, id) == 0 &&
           // The change of rights has undone it.
           ::prctl(PR_SET_PDEATHSIG, SIGKILL) == 0;
}

// Nothing when the server has gone.
std::optional<Job> Next() {
    Frame frame;
    if (frame.Read(kJobs) != Frame::State::Complete) return std::nullopt;
    return json::To<Job>(json::Parse(frame.Text()));
}

// Waits for the end of a copy of this process, and ends what it has left behind. An endless script would never notice
// that the server has gone: then this process ends, and its copy with it.
int WaitFor(pid_t copy) {
    const File ending(static_cast<int>(::syscall(SYS_pidfd_open, copy, 0)));
    pollfd files[] = {{ending.Number(), POLLIN, 0}, {kJobs, POLLRDHUP, 0}};
    while (::poll(files, std::size(files), -1) < 0 && errno == EINTR) {
    }
    if (!files[0].revents) ::_exit(0);
    ::kill(-copy, SIGKILL);
    int status = 0;
    ::waitpid(copy, &status, 0);
    return status;
}

// A script can reach the whole system and change its own process for good, so each one uses up a copy of this process.
// The next copy is made before it is needed. Those that reach nothing share one.
void ServeLua() {
    for (;;) {
        const pid_t copy = ::fork();
        if (copy < 0) return;
        if (copy == 0) {
            ::setsid();
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            auto job = Next();
            while (job && !ReachesOutside(*job)) job = Answer(RunLua(*job)) ? Next() : std::nullopt;
            if (!job) ::_exit(1);
            if (!BecomeUser(job->user)) ::_exit(!Answer({.error = "the script can't run under its own user"}));
            ::_exit(!Answer(RunLua(*job)));
        }
        // It can't be told from here whether the server still waits for an answer: it sees that there is none.
        if (WaitFor(copy) != 0) return;
    }
}

void ServeJavaScript() {
    // The same for a script that keeps this thread. ServeLua must do without: a copy of a process with several threads
    // may find locks that nobody will ever open.
    std::thread([] {
        pollfd server{kJobs, POLLRDHUP, 0};
        while (::poll(&server, 1, -1) < 0 && errno == EINTR) {
        }
        ::_exit(0);
    }).detach();

    std::unique_ptr<JavaScript> engine;
    while (const auto job = Next()) {
        Returned returned;
        try {
            if (!engine) engine = std::make_unique<JavaScript>();
            returned = engine->Run(*job);
        } catch (const base::Error& error) {
            returned.error = error.what();
        }
        if (!Answer(std::move(returned))) return;
    }
}

}  // namespace

void ServeAsInterpreter(std::span<const char* const> arguments) {
    if (arguments.empty()) return;
    std::string_view argument = arguments.front();
    if (!argument.starts_with(kInterpreterArgument)) return;
    argument.remove_prefix(kInterpreterArgument.size());
    try {
        if (argument == "lua") ServeLua();
        else ServeJavaScript();
    } catch (const std::exception&) {
        // The server sees the end of this process, and tells whoever waits.
    }
    ::_exit(1);
}

}  // namespace scripts
