#pragma once

#include <chrono>
#include <cstddef>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>

namespace accounts {

// Texts remembered for a while, never more than `max` of them. For values that are cheap to find again.
class TtlCache {
public:
    using Clock = std::chrono::steady_clock;

    TtlCache(std::size_t max, Clock::duration life) : max_(max), life_(life) {}

    std::optional<std::string> Find(const std::string& key) const;
    void Keep(const std::string& key, std::string value);

private:
    struct Entry {
        std::string value;
        Clock::time_point until;
    };

    const std::size_t max_;
    const Clock::duration life_;
    mutable std::shared_mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
};

}  // namespace accounts
