#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "scripts/processes/frames.h"
#include "scripts/processes/resource_watchdog.h"
#include "scripts/processes/worker_confinement.h"

namespace scripts {

// A copy of this program that does one job with a library which may crash, hang or take too much memory on hostile
// input. The server and the copy exchange texts. The copy is killed with this object, and when the thread that made it
// ends.
class WorkerProcess {
public:
    // `argument` names the job: see worker::Begin. Throws Error when the copy can't be started.
    WorkerProcess(std::string_view argument, std::int64_t max_memory);

    // Becomes readable when an answer comes or the copy has ended.
    int Socket() const { return sockets_.ours.Number(); }
    // Sending to a copy that has ended is no error: Receive tells of it.
    void Send(std::string_view text) { SendFrame(Socket(), text); }
    // Waits for the next text. Nothing when the copy has ended.
    std::optional<std::string> Receive();
    // The same for work on which people wait. Throws Error when there is no answer until the deadline or a stop, and
    // when the copy has ended; `work` begins its text: "the reading of the page".
    std::string Receive(std::string_view work, std::chrono::steady_clock::time_point deadline,
                        const std::stop_token& stop);
    bool ExceededMemory() const { return !hold_.Excess().empty(); }

private:
    const std::int64_t max_memory_;
    Sockets sockets_ = MakeSockets();
    ProcessTracker tracker_;
    Child child_;
    ResourceWatchdog watchdog_;
    const ResourceWatchdog::Hold hold_{watchdog_, child_};
};

// The copy's side.
namespace worker {

// Whether this process was started as the WorkerProcess for `argument`. If so, from now on it ends with the server, and
// reaches no more of the computer than it needs.
bool Begin(std::span<const char* const> arguments, std::string_view argument, const Needs& needs = {});
// Waits for the server's next text. Ends the process when the server has gone.
std::string Receive();
void Send(std::string_view text);

}  // namespace worker
}  // namespace scripts
