#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/workers.h"
#include "http/client/client.h"
#include "scripts/processes/child.h"
#include "scripts/processes/resource_watchdog.h"

namespace scripts {

// How a process came to its end, and what it printed until then.
struct Ended {
    enum class Why {
        Exited,   // by itself, or killed by somebody else
        Stopped,  // stopped through the stop token
        TimedOut,
        Excess,  // exceeded a resource limit: `excess` says which
    };
    Why why = Why::Exited;
    int status = 0;  // as waitpid tells it
    std::string excess;
    std::string output;
    std::string errors;

    bool Succeeded() const { return why == Why::Exited && status == 0; }
    std::string Failure() const;  // "exit status 2", "signal: killed"
};

// What a script is told that has printed more than Processes::kMaxOutput.
extern const std::string kTooMuchOutput;

// A script's error text as it is kept. Of a long one both ends: a compiler's most useful output comes first, a script's
// last.
std::string ErrorText(std::string_view text);

// Runs programs that users wrote or chose, within limits that they can't escape.
class Processes {
public:
    // The same limit as for all other input of a node.
    static constexpr std::size_t kMaxOutput = http::kMaxAnswerBytes;
    // What is kept of the output of a program that runs for months.
    static constexpr std::size_t kKeptOfDaemon = std::size_t(64) << 10;

    // Takes the environment as it is now, without the server's settings. `folder` is where the server works.
    explicit Processes(std::int64_t max_memory, const std::filesystem::path& folder = ".");

    // Hears what a program prints, as it comes.
    using Listener = std::function<void(std::string_view piece)>;
    // Blocks until the program has ended. What it leaves behind ends with it.
    Ended Run(const Command& command, std::chrono::steady_clock::time_point deadline, const std::stop_token& stop,
              const Listener& listener = {}) {
        return Supervise(command, deadline, stop, nullptr, listener);
    }
    // The same for a program that may run for months: it has no time limit, and only the end of its output is kept.
    // `started` learns its process.
    Ended RunDaemon(const Command& command, const std::stop_token& stop, const std::function<void(pid_t)>& started,
                    const Listener& listener = {}) {
        return Supervise(command, std::chrono::steady_clock::time_point::max(), stop, &started, listener);
    }
    // Starts a long-lived program. The limits apply only while the ResourceWatchdog holds it.
    std::unique_ptr<Child> Start(const Command& command, std::initializer_list<int> files);

    // Why a program must not even start: it was already stopped or has timed out.
    std::optional<Ended::Why> WhyNotBegin(std::chrono::steady_clock::time_point deadline,
                                          const std::stop_token& stop) const;

    // Stops all programs that still run after `grace`, and all that start later.
    void StopAll(std::chrono::milliseconds grace);

    std::stop_token End() const { return end_.get_token(); }
    // Makes sure that what this server has started ends with it, however it ends.
    void EnsureReaper();
    scripts::ResourceWatchdog& ResourceWatchdog() { return watchdog_; }

private:
    using Started = std::function<void(pid_t)>;

    // `started` is given for a daemon only.
    Ended Supervise(const Command& command, std::chrono::steady_clock::time_point deadline, const std::stop_token& stop,
                    const Started* started, const Listener& listener);

    const Environment environment_;
    const std::string server_mark_;
    ProcessTracker tracker_;
    scripts::ResourceWatchdog watchdog_;
    std::mutex reaper_mutex_;
    base::File reaper_socket_;  // when it closes, the reaper assumes that the server is dead
    std::unique_ptr<Child> reaper_;
    std::stop_source end_;
    std::optional<base::PeriodicTask> ender_;
};

}  // namespace scripts
