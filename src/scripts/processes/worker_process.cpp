#include "scripts/processes/worker_process.h"

#include <fmt/format.h>
#include <poll.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>

#include "base/error.h"
#include "scripts/processes/stop_event.h"

namespace scripts {
namespace {

// The copy's descriptor of its socket to the server.
constexpr int kServer = 3;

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
    base::ThrowInternal(fmt::format("{} has broken down", work));
}

bool worker::Begin(std::span<const char* const> arguments, std::string_view argument) {
    if (arguments.empty() || arguments.front() != argument) return false;
    // A copy that is busy in a library would never notice that the server was killed.
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    return true;
}

std::string worker::Receive() {
    auto text = ReceiveFrom(kServer);
    if (!text) ::_exit(1);
    return *std::move(text);
}

void worker::Send(std::string_view text) { SendFrame(kServer, text); }

}  // namespace scripts
