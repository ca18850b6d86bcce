/*
 * Counts hits per limit and key in windows that open at the first hit and aren't prolonged by
 * later ones.
 */
#include "state/limits.h"

#include <algorithm>

namespace state {

Limits::Hit Limits::Count(const Limit& limit, std::string_view key) {
    const std::string name = std::string(limit.name).append("#").append(key);
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    Window* window = windows_.Find(name, now);
    if (!window) {
        if (windows_.Size() >= max_windows_) windows_.RemoveNextToEnd();
        // The steady clock ends the window, so a change of the system time can't; this one only
        // supplies the reported time.
        const auto end = std::chrono::system_clock::now() + limit.period;
        window = &windows_.Set(name, {0, std::chrono::system_clock::to_time_t(end)}, now, now + limit.period);
    }
    // With a limit of 2 the third hit makes the count 3: reached is true and remaining stays at 0.
    ++window->count;
    return {.limit = limit.limit,
            .reached = window->count > limit.limit,
            .remaining = std::max<std::int64_t>(limit.limit - window->count, 0),
            .reset = window->reset};
}

}  // namespace state
