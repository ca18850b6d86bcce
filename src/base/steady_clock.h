#pragma once

#include <chrono>
#include <string>

namespace base {

// For waits. It takes no notice when somebody sets the machine's clock, and unlike std::chrono::steady_clock runs on
// while the machine sleeps.
struct SteadyClock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<SteadyClock>;
    static constexpr bool is_steady = true;
    static time_point now() noexcept;
};
using SteadyTime = SteadyClock::time_point;

inline SteadyTime SteadyNow() { return SteadyClock::now(); }

// Names the machine's last start, from which the clock counts; where that can't be told, this process's.
const std::string& BootId();

}  // namespace base
