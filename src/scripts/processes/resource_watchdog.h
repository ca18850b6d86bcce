#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "scripts/processes/child.h"

namespace scripts {

// What a script is told that has exceeded its limit, in bytes.
std::string TooMuchMemory(std::int64_t max_memory);

// Checks the processes of running scripts up to twenty times a second, and kills those that exceed a limit. Sleeps
// while no script runs.
class ResourceWatchdog {
    using Clock = std::chrono::steady_clock;

public:
    static constexpr int kMaxProcesses = 1000;

    ResourceWatchdog(ProcessTracker& tracker, std::int64_t max_memory) : tracker_(tracker), max_memory_(max_memory) {}
    ~ResourceWatchdog();

    // Holds one child under the limits for as long as it lives.
    class Hold {
    public:
        Hold(ResourceWatchdog& watchdog, const Child& child);
        ~Hold();
        Hold(const Hold&) = delete;

        // Why the watchdog killed the child; "" when it hasn't.
        std::string Excess() const;

    private:
        friend class ResourceWatchdog;
        ResourceWatchdog& watchdog_;
        const Child& child_;
        const pid_t script_ = child_.Id();
        const Clock::time_point began_ = Clock::now();
        std::string excess_;
    };

private:
    void Work();
    bool MustLook() const;
    void Look();

    ProcessTracker& tracker_;
    const std::int64_t max_memory_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<Hold*> holds_;  // the latest last
    Clock::time_point looked_;
    std::int64_t memory_ = 0;  // that the computer had left then
    bool ends_ = false;
    std::thread thread_;
};

}  // namespace scripts
