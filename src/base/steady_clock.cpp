/*
 * Reads the time since the machine started, and a name for that start.
 */
#include "base/steady_clock.h"

#include <ctime>
#include <fstream>

#include "base/crypto/crypto.h"

namespace base {

SteadyTime SteadyClock::now() noexcept {
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    return SteadyTime(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec));
}

const std::string& BootId() {
    // Made once, at the first call, so that even a random name stays the same while the process
    // runs.
    static const std::string id = [] {
        std::string line;
        std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), line);
        return line.empty() ? RandomHex(16) : line;
    }();
    return id;
}

}  // namespace base
