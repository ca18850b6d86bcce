#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "base/cache/expiring_map.h"

namespace state {

// A maximum number of requests in one window, counted separately for each name.
struct Limit {
    std::string_view name;
    std::chrono::milliseconds period;
    std::int64_t limit;
};

// Counts requests in fixed windows, in this process alone.
class Limits {
public:
    // When more than `max_windows` are open, those that expire first are evicted, so that callers from countless
    // addresses can't exhaust the memory.
    explicit Limits(std::size_t max_windows = 100'000) : max_windows_(max_windows) {}

    struct Hit {
        std::int64_t limit;
        bool reached;  // refuse the request
        std::int64_t remaining;
        std::int64_t reset;  // end of the window, in seconds since 1970
    };
    // A window keeps the end that it began with; a changed limit counts from the next hit.
    Hit Count(const Limit& limit, std::string_view key);

private:
    struct Window {
        std::int64_t count;
        std::int64_t reset;
    };

    const std::size_t max_windows_;
    std::mutex mutex_;
    base::ExpiringMap<Window> windows_;
};

}  // namespace state
