#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace state {

// Small values that every process of an installation sees. Each call is one atomic operation. An expiry is in whole
// seconds; 0 means none. Absent is an empty optional; only a failure of the store throws.
class Cache {
public:
    virtual ~Cache() = default;

    virtual void SetCacheValue(const std::string& key, std::string value, std::int64_t seconds = 0) = 0;
    // Leaves a value that is already there.
    virtual void AddCacheValue(const std::string& key, std::string value, std::int64_t seconds) = 0;
    // Leaves an absent key absent.
    virtual void ReplaceCacheValue(const std::string& key, std::string value, std::int64_t seconds) = 0;
    virtual void DeleteCacheValue(const std::string& key) = 0;
    virtual std::optional<std::string> GetCacheValueString(const std::string& key) = 0;
    virtual bool IsCacheValueExist(const std::string& key) = 0;
    // False when the key is absent.
    virtual bool SetExpiry(const std::string& key, std::int64_t seconds) = 0;

    struct Counter {
        std::string key;
        std::int64_t seconds;  // its TTL when it is created
    };
    // Increments each counter. When one of them is absent, all restart at 1 with their full TTL. Returns the new
    // values.
    virtual std::vector<std::int64_t> CountTogether(std::span<const Counter> counters) = 0;

    // Sorted sets have keys of their own and no expiry. These two calls take one round trip, and aren't atomic.
    struct Addition {
        std::string key;
        std::map<std::string, double> scores;  // by member; one that is there gets the new score
        std::size_t max;                       // so many of the highest scores stay
    };
    virtual void AddToSortedSets(std::span<const Addition> additions) = 0;
    // The members of all these sets, in no order.
    virtual std::vector<std::string> ReadSortedSets(std::span<const std::string> keys) = 0;
    virtual void DeleteSortedSet(const std::string& key) = 0;

    std::optional<double> GetCacheValueFloat64(const std::string& key);

protected:
    // A longer expiry is clamped to this (a century), since much more would overflow.
    static constexpr std::int64_t kMaxSeconds = 100LL * 365 * 24 * 3600;
};

std::unique_ptr<Cache> MemoryCache();

}  // namespace state
