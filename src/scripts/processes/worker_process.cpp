#include "scripts/processes/worker_process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/error.h"
#include "scripts/processes/stop_event.h"

namespace scripts {
namespace {

// The copy's descriptor of its socket to the server.
constexpr int kServer = 3;
// The copy's exit code when this system lets it reach more than its job needs.
constexpr int kUnconfined = 3;

std::optional<std::string> ReceiveFrom(int socket) {
    Frame frame;
    if (!frame.Await(socket)) return std::nullopt;
    return frame.Text();
}

}  // namespace

WorkerProcess::WorkerProcess(std::string_view argument, std::int64_t max_memory)
    : max_memory_(max_memory),
      child_({.arguments = {"/proc/self/exe", std::string(argument)}}, {}, {-1, -1, -1, sockets_.theirs.Number()},
             tracker_),
      watchdog_(tracker_, max_memory) {
    sockets_.theirs.Close();
}

std::optional<std::string> WorkerProcess::Receive() { return ReceiveFrom(Socket()); }

std::string WorkerProcess::Receive(std::string_view work, std::chrono::steady_clock::time_point deadline,
                                   const std::stop_token& stop) {
    const StopEvent stopped(stop, {});
    pollfd watched[] = {{.fd = Socket(), .events = POLLIN}, {.fd = stopped.Number(), .events = POLLIN}};
    while (watched[0].revents == 0) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
        if (stop.stop_requested()) base::ThrowInternal(fmt::format("{} was canceled", work));
        if (left.count() <= 0) base::ThrowInternal(fmt::format("{} takes too long", work));
        ::poll(watched, std::size(watched), static_cast<int>(left.count()));
    }
    if (auto text = Receive()) return *std::move(text);
    if (ExceededMemory())
        base::ThrowInternal(fmt::format("{} takes more than {} MiB of memory", work, max_memory_ >> 20));
    const int status = child_.End();
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)  // by the limit of its computing time
        base::ThrowInternal(fmt::format("{} takes too much of the server's time", work));
    if (WIFEXITED(status) && WEXITSTATUS(status) == kUnconfined)
        base::ThrowInternal(fmt::format("{} isn't safe on this system, which refuses to confine it", work));
    base::ThrowInternal(fmt::format("{} has broken down", work));
}

bool worker::Begin(std::span<const char* const> arguments, std::string_view argument, const Needs& needs) {
    if (arguments.empty() || arguments.front() != argument) return false;
    try {
        Confine(needs);
    } catch (const base::Error&) {
        ::_exit(kUnconfined);
    }
    // A copy that is busy in a library would never notice that the server was killed. The kernel forgets this wish when
    // a process changes its user.
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    // A program that the copy starts would hold the socket open, and the server wait for it after the copy's end.
    ::fcntl(kServer, F_SETFD, FD_CLOEXEC);
    return true;
}

std::string worker::Receive() {
    auto text = ReceiveFrom(kServer);
    if (!text) ::_exit(1);
    return *std::move(text);
}

void worker::Send(std::string_view text) { SendFrame(kServer, text); }

}  // namespace scripts
