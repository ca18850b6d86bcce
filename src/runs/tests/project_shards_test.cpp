/*
 * Tests which database a project's runs go to and what happens when a shard can't be reached. The
 * fixture keeps four MySQL databases and one cache for a test, so that a second Start behaves like
 * a restart or like another process with the same data. A wrapper around each shard's database
 * simulates the outage. The last test reads the shard list from a cache and needs no MySQL.
 */
#include "runs/placement/project_shards.h"

#include <gtest/gtest.h>

#include <deque>
#include <thread>

#include "runs/history/history.h"
#include "runs/history/purge.h"
#include "runs/tests/test_rows.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

using storage::Connection;
using storage::TestDatabase;

// Fails every job while it simulates an outage.
class Switchable final : public storage::Database {
public:
    explicit Switchable(std::unique_ptr<Database> real) : real_(std::move(real)) {
        // OpenWithTables has set the splitting on the real database before it is wrapped, so the
        // wrapper has to take it over. It reads real_, as the parameter has been moved from.
        SetSplitting(real_->GetSplitting());
    }
    void Prepare(const std::vector<storage::Table>& tables) override { Real().Prepare(tables); }

    // Atomic, because jobs can come from other threads than the one that flips it.
    std::atomic<bool> isAway = false;

private:
    // Asked anew for each job, so a flip takes effect with the next one. The throwing branch has
    // no type, so the result is still a reference.
    Database& Real() { return isAway ? throw storage::Unavailable("away") : *real_; }
    void RunRead(const Job& job) override { Real().Read(job); }
    void RunWrite(const Job& job, storage::Isolation isolation) override { Real().Write(job, isolation); }
    void RunWriteLater(Job work, Done done, storage::Isolation isolation) override {
        // An outage shows when the work is handed over: the caller gets the exception, and neither
        // work nor done is passed on.
        Real().WriteLater(std::move(work), std::move(done), isolation);
    }

    const std::unique_ptr<Database> real_;
};

class ProjectShardsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        // The first is the main database. The shard "s0" lives in homes_[1], "s1" in homes_[2] and
        // so on.
        for (const char* suffix : {"", "_s0", "_s1", "_s2"}) homes_.emplace_back(TestDatabase::Kind::Mysql, suffix);
    }

    // As a process that starts with the shards "s0", "s1" and so on, which have these indexes.
    storage::Databases Start(const std::vector<std::int64_t>& indexes) {
        storage::Databases databases(OpenWithTables(homes_[0], true));
        std::vector<Shard> shards;
        std::vector<std::unique_ptr<storage::Database>> opened;
        for (const std::int64_t index : indexes) {
            shards.push_back({.index = index, .name = "s" + std::to_string(shards.size())});
            // The shard was added to the list just before, so its size already skips the main
            // database: 1 for "s0". Both lists must keep the same order, as they are handed over
            // side by side.
            opened.push_back(std::make_unique<Switchable>(OpenWithTables(homes_[shards.size()], true)));
        }
        RequireRecordedShards(databases.Main(), shards);
        databases.SetShards(std::make_unique<ProjectShards>(databases.Main(), shards, std::move(opened), *cache_));
        return databases;
    }

    static std::string ShardOf(storage::Databases& databases, const std::string& project) {
        const auto all = databases.All();
        // Compares addresses, not contents. The main database is at place 0, so place 2 is "s1".
        const auto place = std::ranges::find(all, &databases.OfProject(project)) - all.begin();
        return place == 0 ? "default" : "s" + std::to_string(place - 1);
    }
    std::string Key(const std::string& project) {
        return cache_->GetCacheValueString("owner_sharding_" + project).value_or("");
    }

    // A deque adds elements without moving those it has, so open databases stay where they are.
    std::deque<TestDatabase> homes_;
    std::unique_ptr<state::Cache> cache_ = state::MemoryCache();
};

TEST_F(ProjectShardsTest, AShardIsChosenOnceAndOutlivesRedisAndALongerList) {
    EXPECT_EQ(HashOfProject("p1"), 2689521274U);
    EXPECT_EQ(HashOfProject("demo"), 2935829814U);
    {
        // With two shards the hash of "demo" leaves 2935829814 % 2 = 0, the index of "s0".
        auto two = Start({0, 1});
        EXPECT_EQ(ShardOf(two, "demo"), "s0");
        EXPECT_EQ(Key("demo"), "s0");
    }
    // The block above has ended, so its databases no longer use the cache that is replaced here.
    // The new one is empty, as after a loss of Redis.
    cache_ = state::MemoryCache();
    auto three = Start({2, 1, 0});
    // Start alone has brought the key back, before anything asks for the project.
    EXPECT_EQ(Key("demo"), "s0");
    // A changed key must not move a project whose shard is already settled.
    cache_->SetCacheValue("owner_sharding_demo", "s1");
    EXPECT_EQ(ShardOf(three, "demo"), "s0");  // by its hash it would be in "s2" now
    // First asked for now, with three shards: 2689521274 % 3 = 1, the index of "s1".
    EXPECT_EQ(ShardOf(three, "p1"), "s1");
    EXPECT_EQ(Key("p1"), "s1");
    // The earlier starts had "s1", so a list without it is refused.
    EXPECT_THROW(Start({0}), base::Error);
}

TEST_F(ProjectShardsTest, RunsInTheMainDatabaseComeFirstThenTheKeyThenTheHash) {
    auto databases = Start({0, 5, 2});
    Store(databases.Main(), {.weeksAgo = 3, .row = {.project = "old"}});
    // Both keys name "s1", but "old" has a run in the main database. That run wins, and the key is
    // corrected.
    for (const char* project : {"old", "demo"}) cache_->SetCacheValue(std::string("owner_sharding_") + project, "s1");
    EXPECT_EQ(ShardOf(databases, "old"), "default");
    EXPECT_EQ(Key("old"), "default");
    // Asking inside a write must neither fail nor decide anything.
    databases.Main().Write([&](Connection&) { EXPECT_EQ(ShardOf(databases, "demo"), "default"); });
    // The question inside the write settled nothing, so the key still decides.
    EXPECT_EQ(ShardOf(databases, "demo"), "s1");
    EXPECT_EQ(ShardOf(databases, "p1"), "default");  // no shard has the index 1

    // An unknown name is an error rather than a reason to fall back on the hash, and it isn't
    // remembered: once the key is corrected, the next call succeeds.
    cache_->SetCacheValue("owner_sharding_new", "mistyped");
    EXPECT_THROW(databases.OfProject("new"), storage::Unavailable);
    cache_->SetCacheValue("owner_sharding_new", "s2");
    EXPECT_EQ(ShardOf(databases, "new"), "s2");
}

TEST_F(ProjectShardsTest, ProcessesThatChooseAtOnceAgree) {
    auto one = Start({0, 1});
    // The same two databases with swapped indexes: an even hash means "s0" to one and "s1" to the
    // other, so agreement can't come from the hash.
    auto other = Start({1, 0});  // its hash always says otherwise
    for (int number = 0; number < 30; ++number) {
        const std::string project = "p" + std::to_string(number);
        std::string others_choice;
        std::jthread thread([&] { others_choice = ShardOf(other, project); });
        const std::string choice = ShardOf(one, project);
        // The thread writes others_choice, which may be read only after the join.
        thread.join();
        EXPECT_EQ(choice, others_choice);
    }
}

TEST_F(ProjectShardsTest, AnUnreachableShardStopsOnlyItsOwnProjectsAndLosesNothing) {
    auto databases = Start({0, 1});
    // "demo" goes to "s0" by its hash, so the two projects are in different shards.
    cache_->SetCacheValue("owner_sharding_here", "s1");
    std::int64_t workflow_id = 0;
    for (const std::string project : {"demo", "here"}) {
        Store(databases.OfProject(project),
              {.row = {.workflowId = ++workflow_id, .project = project, .status = "done"}});
        databases.Main().Write([&](Connection& connection) {
            workflows::WorkflowHistory version;
            version.workflowId = workflow_id;
            version.project = version.md5 = project;
            connection.Insert(version);
        });
    }
    const auto total = [&](const char* project) {
        return History(databases).GetExecutionList({.project = project}).total;
    };
    // The cast to a reference throws if "demo" were in the main database, which isn't wrapped.
    auto& away = dynamic_cast<Switchable&>(databases.OfProject("demo"));
    away.isAway = true;

    EXPECT_THROW(total("demo"), storage::Unavailable);
    EXPECT_EQ(total("here"), 1);
    {
        Purge cleaner(databases);
        // Declared after the cleaner, so at the end of the block the thread is stopped and joined
        // before the cleaner goes.
        const std::jthread cleaning([&](std::stop_token stop) { cleaner.Run(stop); });
        EXPECT_THROW(cleaner.DeleteAllExecution(), storage::Unavailable);
    }
    // The call above reported the unreachable shard, yet the reachable one was emptied.
    EXPECT_EQ(total("here"), 0);
    Purge purge(databases);
    for (int round = 0; round < 2; ++round) purge.DeleteUnusedVersions();
    // The version of "here" has lost its last run and goes. That of "demo" stays, because its runs
    // can't be looked up during the outage.
    EXPECT_EQ(databases.Main().Read([](Connection& connection) {
        return connection.List<std::string>("select project from workflow_history");
    }),
              std::vector<std::string>{"demo"});

    away.isAway = false;
    EXPECT_EQ(total("demo"), 1);
}

TEST(ShardList, IsReadOrRefusedWithoutShowingAPassword) {
    const auto cache = state::MemoryCache();
    EXPECT_TRUE(GetAllShardingDSN(*cache).empty());
    // Left without its closing bracket, so that the cases below can append to it.
    const std::string first = R"-([{"Index":1,"Name":"a","DSN":"u:s3cret@tcp(h:1)/d"})-";
    cache->SetCacheValue("sharding_dsn", first + "]");
    const Shard shard = GetAllShardingDSN(*cache).at(0);
    EXPECT_EQ(std::tie(shard.index, shard.name, shard.address.password), std::tuple(1, "a", "s3cret"));

    // The first entry is good in each case. What follows spoils the list: no closing bracket, a
    // text as index, an empty DSN, a repeated name, a repeated index, the name "default", and no
    // name.
    for (const char* rest : {"", R"(,{"Index":"u:s3cret"}])", R"(,{"Index":0,"Name":"b","DSN":""}])",
                             R"(,{"Index":0,"Name":"a","DSN":"u@/e"}])", R"(,{"Index":1,"Name":"b","DSN":"u@/e"}])",
                             R"(,{"Index":0,"Name":"default","DSN":"u@/e"}])", R"(,{"Index":0,"DSN":"u@/e"}])"}) {
        cache->SetCacheValue("sharding_dsn", first + rest);
        try {
            GetAllShardingDSN(*cache);
            ADD_FAILURE() << rest;
        } catch (const base::Error& error) {
            // Looks at the message and the cause, since either could quote the faulty list.
            EXPECT_EQ((error.what() + error.Cause()).find("s3cret"), std::string::npos);
        }
    }
}

}  // namespace
}  // namespace runs
