#pragma once

#include <algorithm>
#include <chrono>
#include <utility>

namespace base {

// The pauses between tries of something that fails. They grow up to a longest one: what comes back soon is found soon,
// and what stays away is seldom asked.
class Backoff {
public:
    using Pause = std::chrono::microseconds;

    constexpr Backoff(Pause first, Pause max) : first_(first), max_(max), next_(first) {}

    // Each is twice as long as the one before.
    constexpr Pause Next() { return std::exchange(next_, std::min(2 * next_, max_)); }
    // The same after something that has worked for a while before it failed. If that was longer than the longest pause,
    // the pauses begin anew.
    constexpr Pause NextAfter(std::chrono::nanoseconds worked) {
        if (worked > max_) next_ = first_;
        return Next();
    }
    // For what outlasts the process, where nobody counts the tries: as long as it has already waited.
    constexpr std::chrono::milliseconds ForAge(std::chrono::milliseconds age) const {
        return std::chrono::ceil<std::chrono::milliseconds>(std::clamp<Pause>(age, first_, max_));
    }

private:
    Pause first_;
    Pause max_;
    Pause next_;
};

}  // namespace base
