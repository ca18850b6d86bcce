#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "storage/database.h"

namespace accounts {

// How often a user's path may be called. Operators write these rows by hand; 0 stands for a column that they left out.
struct IpRateLimit {
    static constexpr std::int64_t kPeriod = 1;
    static constexpr std::int64_t kLimit = 10;

    std::int64_t id = 0;
    std::string user;         // "" for every path that isn't a published API
    std::string api;          // the path, for example "/v1/api/ann/shop/order"
    std::int64_t period = 0;  // seconds
    std::int64_t limit = 0;   // calls in one period
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(IpRateLimit, (), (id, user, api, period, limit, createAt, updateAt))

class RateLimits {
public:
    explicit RateLimits(storage::Databases& databases) : databases_(databases) {}

    // Reads the table again. A limit whose row is gone stays until the process ends; a failure changes nothing.
    void RefreshRateLimiter();
    // `path` is decoded; rows may spell theirs either way.
    std::optional<IpRateLimit> Find(const std::string& user, const std::string& path) const;

private:
    storage::Databases& databases_;
    mutable std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, IpRateLimit> limits_;  // by user and path
};

}  // namespace accounts
