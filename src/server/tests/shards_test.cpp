/*
 * Puts two notices for one user into each of three MySQL databases, a main one and two shards, and
 * reads them back as one list. It then checks that the six ids differ, that they are small enough
 * for a browser, and that one id is enough to delete one notice.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "accounts/messages/messages.h"
#include "server/databases.h"
#include "state/cache.h"
#include "storage/test_database.h"

namespace server {
namespace {

using storage::TestDatabase;

TEST(Shards, GiveNoticesIdsOfTheirOwn) {
    if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
    const TestDatabase main(TestDatabase::Kind::Mysql);
    const TestDatabase first(TestDatabase::Kind::Mysql, "_s0");
    const TestDatabase second(TestDatabase::Kind::Mysql, "_s1");
    const auto cache = state::MemoryCache();
    const storage::MysqlAddress address = TestDatabase::Address();
    // For index 0 this gives a DSN that ends in `_s0`, the suffix under which `first` was made.
    // Doubled braces stand for single ones in the format.
    const auto shard = [&](int index) {
        return fmt::format(R"-({{"Index":{0},"Name":"s{0}","DSN":"{1}:{2}@tcp({3}:{4})/{5}_s{0}"}})-", index,
                           address.user, address.password, address.host, address.port, address.database);
    };
    cache->SetCacheValue("sharding_dsn", fmt::format("[{},{}]", shard(0), shard(1)));

    config::CmdFlag settings;
    settings.dbDriver = "mysql";
    settings.nodeMode = "worker";  // leaves out the migrations
    settings.enableSharding = true;
    const auto databases = WithSchema(std::make_unique<storage::Databases>(main.Open()), settings);
    settings.mysqlHost = address.host;
    settings.mysqlPort = address.port;
    settings.mysqlDb = address.database;
    WithShards(*databases, *cache, settings, main.Folder());

    accounts::Messages messages(*databases, *cache);
    for (storage::Database* database : databases->All())
        for (const char* title : {"one", "two"})
            database->Write([&](storage::Connection& connection) {
                accounts::Messages::Add(connection, {.user = "ann", .title = title});
            });
    std::vector<std::int64_t> ids;
    for (const accounts::Message& message : messages.GetMessageList("ann", 0, 0, 0).list) ids.push_back(message.id);
    ASSERT_EQ(ids.size(), 6u);
    // Sorting brings equal ids side by side, where adjacent_find sees them, and puts the largest
    // last for the check against 2 to the 53rd.
    std::ranges::sort(ids);
    EXPECT_EQ(std::ranges::adjacent_find(ids), ids.end());
    EXPECT_LT(ids.back(), std::int64_t(1) << 53) << "a browser can't hold it";

    // So an id alone names the notice, wherever it lies.
    messages.DeleteMessages("ann", std::vector{ids[2]});
    // Six less one: had the id fit a second notice, 4 would be left.
    EXPECT_EQ(messages.GetUnReadMessageCount("ann"), 5);
}

}  // namespace
}  // namespace server
