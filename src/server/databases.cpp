/*
 * Gets the databases ready for the server, and turns errors on the way into a DatabaseFailure that
 * says where to look. After StoreWhatWasLeft, the same databases pass through OpenDatabases,
 * WithSecrets, WithSchema and WithShards, and the last of these needs a cache as well. The main
 * database and the shards go through one Prepare, with the same tables but separate ranges of ids.
 * SQLite has no shards and skips the steps that concern MySQL.
 */
#include "server/databases.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/schema.h"
#include "accounts/users.h"
#include "agents/schema.h"
#include "ai/schema.h"
#include "base/log/log.h"
#include "chat/schema.h"
#include "config/secrets.h"
#include "runs/placement/project_shards.h"
#include "runs/placement/shard_name.h"
#include "runs/placement/weekly_tables.h"
#include "runs/schema.h"
#include "scripts/schema.h"
#include "state/unavailable.h"
#include "storage/mysql/migration.h"
#include "storage/sqlite/sqlite_left_log.h"
#include "triggers/schema.h"
#include "versions/early_versions.h"
#include "workflows/schema.h"
#include "workspace/schema.h"

namespace server {
namespace {

// The user and the password don't count: whoever logs in, the tables are the same.
bool IsSameDatabase(const storage::MysqlAddress& one, const storage::MysqlAddress& other) {
    return one.host == other.host && one.port == other.port && one.database == other.database;
}

bool IsSqlite(storage::Database& database) {
    return database.Read([](storage::Connection& connection) { return connection.IsSqlite(); });
}

// A call may bring 32 MB, and JSON takes more for some characters.
constexpr std::int64_t kAmplePacket = 64 << 20;

void WarnOfSmallPackets(storage::Database& database) {
    database.Read([](storage::Connection& connection) {
        // If the server gives no value, the ample size is assumed and nothing is logged. A limit
        // of 4194304 bytes is below it, and the shift by 20 prints it as 4 MB.
        const auto bytes = connection.Value<std::int64_t>("select @@max_allowed_packet").value_or(kAmplePacket);
        if (bytes < kAmplePacket)
            base::log::Warning(
                "The database \"{}\" stores no text above {} MB: larger calls, results and pictures fail. Set MySQL's "
                "max_allowed_packet to 64M",
                connection.Value<std::string>("select database()").value_or(""), bytes >> 20);
    });
}

constexpr char kSqliteFile[] = "quenrift.db";
constexpr char kDataTablesFile[] = "data_tables.db";  // also with MySQL

// Whether people have left something there.
bool IsUsed(storage::Database& database) {
    // A database counts as used from its first workflow or its second account on. A single account
    // is not enough.
    return database.Read([](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select id from workflow limit 1") ||
               connection.Value<std::int64_t>("select count(*) from `user`") > 1;
    });
}

// Who has changed `DbDriver` misses all workflows, and hears that the passwords are wrong.
void WarnOfLeftSqlite(storage::Database& database) try {
    // The old file is opened only if it exists and nobody has worked in MySQL yet, so most of the
    // work is saved on later starts.
    if (std::filesystem::exists(kSqliteFile) && !IsUsed(database) && IsUsed(*storage::OpenSqlite(kSqliteFile)))
        base::log::Warning(
            "This server uses MySQL, where nobody has worked yet. To move the accounts and workflows in {} there, see "
            "\"From SQLite to MySQL\" in docs/operating.md",
            std::filesystem::absolute(kSqliteFile).native());
} catch (const base::Error& error) {
    // Logged and not thrown on: the server works with MySQL, and this file is read only for the
    // sake of a hint.
    base::log::Warning("{} can't be read: {} {}", kSqliteFile, error.what(), error.Cause());
}

// A trillion ids for each database, all of which a browser's numbers can hold.
constexpr std::int64_t kIdsOfDatabase = std::int64_t(1) << 40;

// `number` is 0 for the main database, and another one for each shard.
void Prepare(storage::Database& database, const config::CmdFlag& settings, std::int64_t number = 0) {
    std::vector<storage::Table> tables = AllTables();
    for (storage::Table& table : tables)
        if (table.uniqueIds) table.firstId = number * kIdsOfDatabase;
    database.Prepare(tables);
    // The rest concerns MySQL alone: the limit on packets and the splitting of tables.
    if (IsSqlite(database)) return;
    WarnOfSmallPackets(database);
    runs::PrepareSplitting(database, settings.enableSplitTable, static_cast<int>(settings.partitionCount));
}

std::unique_ptr<storage::Database> OpenShard(const runs::Shard& shard, const config::CmdFlag& settings) try {
    auto database = storage::OpenMysql(shard.address);
    // 0 belongs to the main database, so the shard with index 0 gets number 1.
    Prepare(*database, settings, shard.index + 1);
    return database;
} catch (const base::Error& error) {
    // Thrown as a plain base::Error, so FailureOf adds no advice about the main database to it.
    // The message of the first error becomes the cause, unless that error brings a cause of its
    // own.
    throw base::Error(
        error.Code(),
        fmt::format(R"(The shard "{}" at {}:{} can't be used; see to it, or to its entry in "sharding_dsn")",
                    shard.name, shard.address.host, shard.address.port),
        error.Cause().empty() ? error.what() : error.Cause());
}

void OpenShards(storage::Databases& databases, const std::vector<runs::Shard>& shards, state::Cache& cache,
                const config::CmdFlag& settings) {
    std::vector<std::unique_ptr<storage::Database>> opened;
    for (const runs::Shard& shard : shards) {
        // Null stands for the main database, which is prepared already; OpenShard would prepare it
        // again with another first id. The null keeps its place in the list, so `opened` and
        // `shards` match position by position.
        opened.push_back(IsSameDatabase(shard.address, MainAddress(settings)) ? nullptr : OpenShard(shard, settings));
        runs::ClaimShardName(databases.Main(), opened.back() ? *opened.back() : databases.Main(), shard.name);
        base::log::Warning("register sharding db:{} success", shard.name);
    }
    databases.SetShards(std::make_unique<runs::ProjectShards>(databases.Main(), shards, std::move(opened), cache));
}

// A start needs less.
constexpr std::uintmax_t kNoRoom = 1 << 20;

// What to see to when this SQLite file can't be used. `otherwise` is added unless its disk is full.
std::string AdviceOn(const char* file, std::string_view otherwise = "") {
    // Made absolute first, because a bare file name has no parent folder whose disk could be asked
    // about.
    const std::filesystem::path path = std::filesystem::absolute(file);
    std::error_code unknown;
    // When the space can't be found out, `space` reports the largest possible number, so an
    // unknown disk is not called full.
    if (std::filesystem::space(path.parent_path(), unknown).available < kNoRoom)
        return fmt::format("the disk is full: make room for the file {}, and start again", path.native());
    return fmt::format("see to the file {} and its disk{}", path.native(), otherwise);
}

}  // namespace

// The main database and each shard are prepared from this list, so the tables of a new subject
// belong here.
std::vector<storage::Table> AllTables() {
    std::vector<storage::Table> tables;
    for (const auto& subject :
         {accounts::Tables(), versions::Tables(), workflows::Tables(), runs::Tables(), triggers::Tables(),
          scripts::Tables(), workspace::Tables(), ai::Tables(), agents::Tables(), chat::Tables()})
        tables.insert(tables.end(), subject.begin(), subject.end());
    return tables;
}

DatabaseFailure FailureOf(const base::Error& error, const config::CmdFlag& settings) {
    std::string message = error.what();
    // Trouble with Redis replaces the message, while trouble with a database only adds advice to
    // it. Any other error keeps its own words.
    if (dynamic_cast<const state::Unavailable*>(&error))
        message = fmt::format("Redis at {}:{} can't be used; see to it, or to RedisIp, RedisPort and RedisPassword",
                              settings.redisIp, settings.redisPort);
    else if (dynamic_cast<const storage::Unavailable*>(&error) && settings.IsSqlite())
        message += "; " + AdviceOn(kSqliteFile, ", or restore a backup");
    else if (dynamic_cast<const storage::Unavailable*>(&error))
        message +=
            fmt::format("; see to MySQL at {}:{}, or to MysqlHost, MysqlPort, MysqlDb, MysqlUser and MysqlPassword{}",
                        settings.mysqlHost, settings.mysqlPort,
                        settings.enableSharding ? R"(, and to the shards in "sharding_dsn")" : "");
    return {error.Code(), message, error.Cause()};
}

storage::MysqlAddress MainAddress(const config::CmdFlag& settings) {
    return {.host = settings.mysqlHost,
            .port = settings.mysqlPort,
            .database = settings.mysqlDb,
            .user = settings.mysqlUser,
            .password = settings.mysqlPassword};
}

void StoreWhatWasLeft() {
    for (const char* file : {kSqliteFile, kDataTablesFile}) {
        try {
            storage::StoreLeftLog(file);
        } catch (const storage::Damaged&) {
            // Whoever opens it says so. Without its data tables, a server can do all else.
        } catch (const base::Error& error) {
            // This ends the loop too: when the first file fails, the second isn't touched.
            throw DatabaseFailure(error.Code(), fmt::format("{}; {}", error.what(), AdviceOn(file)), error.Cause());
        }
    }
}

std::unique_ptr<storage::Databases> OpenDatabases(const config::CmdFlag& settings) try {
    return std::make_unique<storage::Databases>(settings.IsSqlite() ? storage::OpenSqlite(kSqliteFile)
                                                                    : storage::OpenMysql(MainAddress(settings)));
} catch (const base::Error& error) {
    throw FailureOf(error, settings);
}

std::unique_ptr<storage::Databases> WithSecrets(std::unique_ptr<storage::Databases> databases,
                                                config::CmdFlag& settings, const std::string& program_folder) {
    bool has_users = false;
    try {
        // HasUsers reads this table, and a new database doesn't have it before WithSchema has run.
        databases->Main().Prepare({storage::TableOf<accounts::User>()});
        has_users = accounts::HasUsers(databases->Main());
        if (settings.IsCluster()) config::CompleteSecrets(settings, program_folder, has_users);
    } catch (const base::Error& error) {
        throw FailureOf(error, settings);
    }
    // Outside the try, so that an error keeps its own type and words here, while in a cluster it
    // becomes a DatabaseFailure.
    if (!settings.IsCluster()) config::CompleteSecrets(settings, program_folder, has_users);
    return databases;
}

std::unique_ptr<storage::Databases> WithSchema(std::unique_ptr<storage::Databases> databases,
                                               const config::CmdFlag& settings) try {
    Prepare(databases->Main(), settings);
    // Comes after Prepare, because IsUsed reads tables that a new database lacks until then.
    if (!settings.IsSqlite()) WarnOfLeftSqlite(databases->Main());
    return databases;
} catch (const base::Error& error) {
    throw FailureOf(error, settings);
}

storage::Databases& WithShards(storage::Databases& databases, state::Cache& cache, const config::CmdFlag& settings,
                               const std::filesystem::path& folder) try {
    // SQLite stays a single database, whatever the settings say about sharding.
    if (IsSqlite(databases.Main())) return databases;
    const auto shards = settings.enableSharding ? runs::GetAllShardingDSN(cache) : std::vector<runs::Shard>();
    // Called with an empty list too, so the record is also consulted when sharding has been
    // switched off.
    runs::RequireRecordedShards(databases.Main(), shards);
    // Each project would get the main database, and keep it for good.
    if (shards.empty() && settings.enableSharding && settings.IsCluster())
        base::ThrowInvalid(
            R"(EnableSharding is set, but the Redis key "sharding_dsn" lists no shards: set it first, or switch )"
            "EnableSharding off");
    // With sharding on, an empty list gets past the check above only outside a cluster, which is
    // the case that the warning below is for.
    if (!shards.empty()) OpenShards(databases, shards, cache, settings);
    else if (settings.enableSharding)
        base::log::Warning("EnableSharding counts only in a cluster: all runs go to the main database");

    // Comes last, when the main database and the shards have their tables. The main database goes
    // first, then the shards in the order of their list, and an error leaves the remaining ones as
    // they are.
    if (settings.dbDriver == "mysql" && settings.HasSchedulingRole()) {
        storage::Migrate(MainAddress(settings), std::string(runs::kMainShard), folder / "sql");
        for (const runs::Shard& shard : shards) storage::Migrate(shard.address, shard.name, folder / "sql");
    }
    return databases;
} catch (const base::Error& error) {
    throw FailureOf(error, settings);
}

}  // namespace server
