/*
 * Runs a database through a relay that can fall silent, and checks how calls end when nothing
 * arrives. SetUp starts the test's own database, then the relay in front of its port, then the
 * client on the relay's port. The last test goes past the relay for a second client that holds a
 * row lock.
 */
#include <gtest/gtest.h>

#include <future>

#include "storage/test_database.h"
#include "storage/test_relay.h"

namespace storage {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

class MysqlSilenceTest : public testing::Test {
protected:
    void SetUp() override {
        if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_.emplace(TestDatabase::Kind::Mysql);
        MysqlAddress address = TestDatabase::Address();
        address.port = relay_.emplace(address.port).Port();
        database_ = OpenMysql(address);
    }

    int Select(const char* sql) {
        return database_->Read([&](Connection& connection) { return connection.Value<int>(sql).value(); });
    }

    // Destroyed in reverse order: the client closes before the relay, and the relay before the
    // database behind it.
    std::optional<TestDatabase> home_;
    std::optional<TestRelay> relay_;
    std::unique_ptr<Database> database_;
};

// An undisturbed sleep returns 0, so the sum is 1. Seven seconds outlast two waits of 3 s, so the
// probe must find the statement running both times.
TEST_F(MysqlSilenceTest, ALongStatementIsWaitedFor) { EXPECT_EQ(Select("select sleep(7) + 1"), 1); }

TEST_F(MysqlSilenceTest, ASilentConnectionIsReplaced) {
    relay_->Set(TestRelay::State::Silent);
    relay_->Set(TestRelay::State::Up);
    const auto start = Clock::now();
    EXPECT_EQ(Select("select 1"), 1);
    // Noticing takes 3 s and the grace 0.5 s, which leaves 2.5 s for the probe and the new
    // connection.
    EXPECT_LT(Clock::now() - start, 6s);
}

TEST_F(MysqlSilenceTest, ASilentServerIsUnavailable) {
    relay_->Set(TestRelay::State::Silent);
    const auto start = Clock::now();
    EXPECT_THROW(Select("select 1"), Unavailable);
    EXPECT_LT(Clock::now() - start, 17s);
}

TEST_F(MysqlSilenceTest, AFrozenTransactionLosesItsLocks) {
    MysqlConnection(TestDatabase::Address(), MysqlConnection::Use::Schema)
        .Define("create table row1 (id int primary key)");
    MysqlConnection frozen(TestDatabase::Address(), MysqlConnection::Use::WriteRows);
    frozen.Execute("insert into row1 values (1)");
    // Waits for the lock on key 1, so it succeeds only once the server has ended the frozen
    // transaction.
    database_->Write([](Connection& connection) { connection.Execute("insert into row1 values (1)"); });
    EXPECT_THROW(frozen.Commit(), Unavailable);
}

}  // namespace
}  // namespace storage
