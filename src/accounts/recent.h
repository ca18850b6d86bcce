#pragma once

#include <chrono>
#include <cstddef>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>

namespace accounts {

// Texts remembered for a while, never more than `most` of them. For values that are cheap to find again.
class Recent {
public:
    using Clock = std::chrono::steady_clock;

    Recent(std::size_t most, Clock::duration life) : most_(most), life_(life) {}

    std::optional<std::string> Find(const std::string& key) const;
    void Keep(const std::string& key, std::string value);

private:
    struct Entry {
        std::string value;
        Clock::time_point until;
    };

    const std::size_t most_;
    const Clock::duration life_;
    mutable std::shared_mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
};

}  // namespace accounts
