#include "scripts/processes/worker_process.h"

#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>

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
    : child_({.arguments = {"/proc/self/exe", std::string(argument)}}, {}, {-1, -1, -1, sockets_.theirs.Number()},
             tracker_),
      watchdog_(tracker_, max_memory) {
    sockets_.theirs.Close();
}

std::optional<std::string> WorkerProcess::Receive() { return ReceiveFrom(Socket()); }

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
