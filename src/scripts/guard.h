#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "scripts/child.h"

namespace scripts {

// Looks twenty times a second at what running scripts have started, and ends those that take too much. Sleeps while
// none runs.
class Guard {
public:
    static constexpr int kMostProcesses = 1000;

    Guard(Census& census, std::int64_t most_memory) : census_(census), most_memory_(most_memory) {}
    ~Guard();

    // Holds one child under the limits for as long as it lives.
    class Hold {
    public:
        Hold(Guard& guard, const Child& child);
        ~Hold();
        Hold(const Hold&) = delete;

        // Why the guard has ended the child; "" when it hasn't.
        std::string Excess() const;

    private:
        friend class Guard;
        Guard& guard_;
        const Child& child_;
        std::string excess_;
    };

private:
    void Work();
    void Look();

    Census& census_;
    const std::int64_t most_memory_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<Hold*> holds_;
    bool ends_ = false;
    std::thread thread_;
};

}  // namespace scripts
