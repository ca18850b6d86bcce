#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "scripts/child.h"
#include "scripts/guard.h"

namespace scripts {

// How a process came to its end, and what it printed until then.
struct Ended {
    enum class Why {
        Exited,    // by itself, or killed by somebody else
        Stopped,   // the stop token said so
        TimedOut,  // its time was over
        Excess,    // it took too much of something: `excess` says what
    };
    Why why = Why::Exited;
    int status = 0;  // as waitpid tells it
    std::string excess;
    std::string output;
    std::string errors;

    bool Succeeded() const { return why == Why::Exited && status == 0; }
    std::string Failure() const;  // "exit status 2", "signal: killed"
};

// Runs programs that people wrote or chose, within limits that they can't leave.
class Processes {
public:
    static constexpr std::size_t kMostOutput = std::size_t(64) << 20;

    // Takes the environment as it is now, without the server's secrets. `folder` is where the server works.
    explicit Processes(std::int64_t most_memory, const std::filesystem::path& folder = ".");

    // Blocks until the program has ended. What it leaves behind ends with it.
    Ended Run(const Command& command, std::chrono::steady_clock::time_point deadline, const std::stop_token& stop);

    // Stops all that run, and all that follow.
    void StopAll() { end_.request_stop(); }

    std::stop_token End() const { return end_.get_token(); }
    const std::vector<std::string>& Environment() const { return environment_; }
    scripts::Guard& Guard() { return guard_; }

private:
    const std::vector<std::string> environment_;
    scripts::Guard guard_;
    std::stop_source end_;
};

}  // namespace scripts
