#pragma once

#include <chrono>
#include <cstddef>
#include <mutex>
#include <optional>
#include <string>

#include "base/cache/expiring_map.h"

namespace base {

// A cache of strings whose entries expire after `ttl`. Beyond `max` entries the oldest is evicted. Thread-safe.
class TtlCache {
public:
    TtlCache(std::size_t max, std::chrono::milliseconds ttl) : max_(max), ttl_(ttl) {}

    std::optional<std::string> Find(const std::string& key);
    void Keep(const std::string& key, std::string value);

private:
    const std::size_t max_;
    const std::chrono::milliseconds ttl_;
    std::mutex mutex_;
    ExpiringMap<std::string> entries_;
};

}  // namespace base
