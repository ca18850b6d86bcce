/*
 * Checks that the settings fit the chosen mode and sets up what processes share: membership, locks
 * and, in a cluster, Redis. CheckModeSettings needs nothing but the settings, so Run calls it
 * before anything is opened. MakeState then picks between a state within this process for SQLite
 * and a joined membership for MySQL. When joining, it hands over the values from SharedSettings
 * and EndProcess as the answer to a refusal.
 */
#include "server/shared_state.h"

#include <fmt/format.h>
#include <unistd.h>

#include <ctime>

#include "base/log/log.h"
#include "base/network/addresses.h"
#include "server/databases.h"
#include "server/folder_lock.h"
#include "server/server.h"
#include "state/cache.h"
#include "state/locks.h"
#include "state/members/leased_membership.h"
#include "state/members/records.h"
#include "state/redis/redis_connection.h"

namespace server {
namespace {

// Main turns this exception into exit code 2.
[[noreturn]] void Refuse(std::string message) { throw DatabaseFailure(base::codes::kInternal, std::move(message)); }

// The offsets of January and July: machines have many names for one zone.
std::string TimeZoneText() {
    const std::time_t now = std::time(nullptr);
    std::tm today{};
    gmtime_r(&now, &today);
    const auto offset = [&](int month) {
        // An unknown summer time, -1, lets mktime find out what holds on that day and fill in
        // tm_gmtoff; a 0 would claim standard time in July too. Months count from 0, so 0 is
        // January and 6 is July.
        std::tm day{.tm_mday = 15, .tm_mon = month, .tm_year = today.tm_year, .tm_isdst = -1};
        std::mktime(&day);
        return static_cast<double>(day.tm_gmtoff) / 3600;
    };
    // In India the offset is 19800 seconds in both months, which gives "UTC+5.5 in January,
    // UTC+5.5 in July". Zones with different names but the same two offsets give the same text.
    return fmt::format("UTC{:+} in January, UTC{:+} in July", offset(0), offset(6));
}

std::vector<state::SharedSetting> SharedSettings(const config::CmdFlag& settings, state::Cache& cache) {
    std::vector<state::SharedSetting> shared = {
        {"Mode", settings.mode},
        {"LeaseSeconds", std::to_string(settings.leaseSeconds)},
        {"EnableSplitTable", fmt::to_string(settings.enableSplitTable)},
        {"EnableSharding", fmt::to_string(settings.enableSharding)},
        {"PartitionCount", std::to_string(settings.partitionCount)},
        {"the time zone (TZ)", TimeZoneText()},
        // One digest for the three, so that a weak one can't be guessed by itself.
        {"one of Salt, CredentialKey and EmailApprovalLinkKey",
         fmt::format("{}\n{}\n{}", settings.salt, settings.credentialKey, settings.emailApprovalLinkKey), true}};
    // This value comes from the cache and not from the settings file, and it matters only with
    // sharding on.
    if (settings.enableSharding)
        shared.push_back(
            {"the Redis key \"sharding_dsn\"", cache.GetCacheValueString("sharding_dsn").value_or(""), true});
    return shared;
}

// The process has lost its runs and locks already, and its identifiers could repeat those of another one.
void EndProcess(const state::JoinRefused& refusal) {
    base::log::Error("{}", refusal.what());
    // _exit runs no destructors and no exit handlers, so the log has to be closed by hand first.
    base::log::Close();
    _exit(DatabaseFailure::kExitCode);
}

}  // namespace

// Refuses the first setting that doesn't fit, by throwing. The values are checked one by one
// before their combination, so the cluster checks can rely on a known mode and driver.
void CheckModeSettings(const config::CmdFlag& settings) {
    if (!settings.IsCluster() && settings.mode != "standalone")
        Refuse(fmt::format(R"(the setting Mode is "{}"; it must be "standalone" or "cluster")", settings.mode));
    if (!settings.IsSqlite() && settings.dbDriver != "mysql")
        Refuse(fmt::format(R"(the setting DbDriver is "{}"; it must be "sqlite3" or "mysql")", settings.dbDriver));
    if (!settings.HasSchedulingRole() && !settings.HasWorkingRole())
        Refuse(fmt::format(R"(the setting NodeMode is "{}"; it must be "crontab", "worker" or empty for both)",
                           settings.nodeMode));
    if (!settings.IsCluster()) return;
    if (settings.IsSqlite()) Refuse(R"(Mode "cluster" needs the setting DbDriver = mysql)");
    using config::CmdFlag;
    // Pairs each key with a pointer to its member, so that the message can name the key: an empty
    // redisIp is reported as RedisIp. The Redis password isn't listed and may be empty.
    for (const auto& [key, member] : {std::pair{"MysqlHost", &CmdFlag::mysqlHost},
                                      {"MysqlPort", &CmdFlag::mysqlPort},
                                      {"MysqlDb", &CmdFlag::mysqlDb},
                                      {"MysqlUser", &CmdFlag::mysqlUser},
                                      {"RedisIp", &CmdFlag::redisIp},
                                      {"RedisPort", &CmdFlag::redisPort}})
        if ((settings.*member).empty())
            Refuse(fmt::format(R"(Mode "cluster" needs the setting {}, in conf/app.conf or the environment)", key));
}

std::unique_ptr<state::Bundle> MakeState(const config::CmdFlag& settings, storage::Databases& databases,
                                         const std::filesystem::path& folder) try {
    auto state = std::make_unique<state::Bundle>();
    if (settings.dbDriver != "mysql") {
        // Membership comes first, as the locks are made with its identifier. SQLite needs neither
        // Redis nor a table of members.
        state->membership = state::SoleMembership(std::chrono::seconds(settings.leaseSeconds));
        state->locks = state::MemoryLocks(state->membership->Id());
        return state;
    }
    // Must come before Join, whose shared settings may be read from the cache. A standalone server
    // with MySQL skips Redis but joins all the same.
    if (settings.IsCluster()) state->UseRedis({settings.redisIp, settings.redisPort, settings.redisPassword});
    // The tables of members have to exist before this process can enter itself there.
    databases.Main().Prepare(state::MemberTables());
    state->Join(databases.Main(), storage::OpenMysql(MainAddress(settings)),
                {.lease = std::chrono::seconds(settings.leaseSeconds),
                 .address = base::GetLocalIpV4(),
                 .folder = NameOfLockedFolder(folder),
                 .settings = SharedSettings(settings, *state->cache),
                 .onRefused = EndProcess});
    return state;
} catch (const base::Error& error) {
    throw FailureOf(error, settings);
}

}  // namespace server
