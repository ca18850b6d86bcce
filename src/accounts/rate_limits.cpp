/*
 * Copies the table of limits into a map that Find searches under the same mutex, so lookups need
 * no database.
 */
#include "accounts/rate_limits.h"

#include <algorithm>

#include "base/log/log.h"
#include "http/message.h"

namespace accounts {
namespace {

constexpr std::int64_t kMaxPeriod = 366 * 86'400;

}  // namespace

void RateLimits::RefreshRateLimiter() try {
    auto rows = databases_.Main().Read(
        [](storage::Connection& connection) { return connection.Select<IpRateLimit>("order by id"); });
    // Taken only after the rows are read, so a slow database doesn't hold up Find.
    const std::lock_guard lock(mutex_);
    for (IpRateLimit& row : rows) {
        // A period of 0 becomes 1 second.
        row.period = std::clamp(row.period, IpRateLimit::kPeriod, kMaxPeriod);
        if (row.limit == 0) row.limit = IpRateLimit::kLimit;
        row.api = http::DecodePercent(row.api).value_or(row.api);
        // For the same user and path, the row with the highest id wins.
        limits_[{row.user, row.api}] = row;
    }
} catch (const base::Error& error) {
    base::log::Warning("The limits of single users can't be read: {} {}", error.what(), error.Cause());
}

std::optional<IpRateLimit> RateLimits::Find(const std::string& user, const std::string& path) const {
    const std::lock_guard lock(mutex_);
    if (limits_.empty()) return std::nullopt;
    const auto found = limits_.find({user, path});
    return found == limits_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace accounts
