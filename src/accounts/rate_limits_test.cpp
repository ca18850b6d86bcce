/*
 * Follows rows from the table through a refresh to the lookup, first when they are new and then
 * after a change and a deletion.
 */
#include "accounts/rate_limits.h"

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class RateLimitsTest : public AccountsTest {};
ON_EACH_DATABASE(RateLimitsTest);

TEST_P(RateLimitsTest, FollowTheTable) {
    // No limit appears as (0, 0), which no loaded row can give: a refresh turns zeros into 10
    // calls and 1 second.
    const auto shown = [&](const std::string& user, const std::string& path) {
        const auto limit = accounts_->rateLimits.Find(user, path);
        return limit ? std::pair(limit->limit, limit->period) : std::pair<std::int64_t, std::int64_t>();
    };
    using Shown = std::pair<std::int64_t, std::int64_t>;
    const std::string order = "/v1/api/ann/shop/new order";
    Write([](storage::Connection& connection) {
        // The path is stored encoded and looked up decoded. The column needs its backquotes
        // because LIMIT is an SQL keyword.
        connection.Execute("insert into ip_rate_limit (user, api, period, `limit`) values (?, ?, 60, 100)", "ann",
                           "/v1/api/ann/shop/new%20order");
        connection.Execute("insert into ip_rate_limit (api) values (?)", "/v1/user/info");
    });
    // The rows have no effect before the first refresh.
    EXPECT_EQ(shown("ann", order), Shown());
    accounts_->rateLimits.RefreshRateLimiter();
    EXPECT_EQ(shown("ann", order), Shown(100, 60));
    EXPECT_EQ(shown("bob", order), Shown());
    EXPECT_EQ(shown("", "/v1/user/info"), Shown(10, 1));

    Write([](storage::Connection& connection) {
        connection.Update<IpRateLimit>("`limit`=5 where user=?", "ann");
        connection.Delete<IpRateLimit>("where user=?", "");
    });
    accounts_->rateLimits.RefreshRateLimiter();
    EXPECT_EQ(shown("ann", order), Shown(5, 60));
    // The row is deleted, but its limit stays in memory.
    EXPECT_EQ(shown("", "/v1/user/info"), Shown(10, 1));
}

}  // namespace
}  // namespace accounts
