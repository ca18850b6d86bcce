#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "scripts/processes/child.h"

namespace scripts {

// Checks the processes of running scripts twenty times a second, and kills those that exceed a limit. Sleeps while no
// script runs.
class ResourceWatchdog {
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
        std::string excess_;
    };

private:
    void Work();
    void Look();

    ProcessTracker& tracker_;
    const std::int64_t max_memory_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<Hold*> holds_;
    bool ends_ = false;
    std::thread thread_;
};

}  // namespace scripts
