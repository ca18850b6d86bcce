#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <list>

#include "state/bundle.h"
#include "state/members/leased_membership.h"
#include "state/members/records.h"
#include "state/redis/test_redis.h"
#include "storage/test_database.h"

namespace state {

// The shared state of one process of a cluster, behind links of its own.
struct TestProcess {
    explicit TestProcess(MemberOptions options, bool has_redis) {
        storage::MysqlAddress address = storage::TestDatabase::Address();
        address.port = mysql.Port();
        database = storage::OpenMysql(address);
        if (has_redis) state.UseRedis({"127.0.0.1", redis.Port(), TestRedisAddress().password});
        options.onRefused = [this](const JoinRefused&) { isRefused = true; };
        state.Join(*database, storage::OpenMysql(address), std::move(options));
    }

    storage::TestRelay mysql{storage::TestDatabase::Address().port};
    storage::TestRelay redis{TestRedisAddress().port};
    std::atomic<bool> isRefused = false;
    std::unique_ptr<storage::Database> database;
    Bundle state;
};

// Processes on an empty database. Tests that run side by side share one Redis, so each uses keys of its own.
class ClusterTest : public testing::Test {
protected:
    void SetUp() override {
        if (!storage::TestDatabase::HasMysql() || !std::getenv("QUENRIFT_TEST_REDIS"))
            GTEST_SKIP() << "needs servers: run it through scripts/with-mariadb and scripts/with-redis";
        database_ = home_.emplace(storage::TestDatabase::Kind::Mysql).Open();
        database_->Prepare(MemberTables());
        // Questions name members by their ids.
        Execute("alter table cluster_member auto_increment=" + std::to_string(getpid() * 1000LL));
    }

    TestProcess& Start(MemberOptions options = {}, bool has_redis = true) {
        return processes_.emplace_back(std::move(options), has_redis);
    }
    void Stop(const TestProcess& process) {
        processes_.remove_if([&](const TestProcess& other) { return &other == &process; });
    }

    void Execute(const std::string& sql) {
        database_->Write([&](storage::Connection& connection) { connection.Execute(sql); });
    }
    template <class Record>
    std::vector<Record> Rows() {
        return database_->Read(
            [](storage::Connection& connection) { return connection.Select<Record>("order by id"); });
    }

private:
    std::optional<storage::TestDatabase> home_;
    std::unique_ptr<storage::Database> database_;
    std::list<TestProcess> processes_;
};

enum class Form { Memory, Cluster };
inline void PrintTo(Form form, std::ostream* out) { *out << (form == Form::Memory ? "Memory" : "Cluster"); }

// For behaviour that both implementations share. In a cluster `one_` and `other_` are two processes; in memory they are
// the same.
class BothFormsTest : public ClusterTest, public testing::WithParamInterface<Form> {
protected:
    void SetUp() override {
        if (GetParam() == Form::Memory) return;
        ClusterTest::SetUp();
        if (IsSkipped()) return;
        one_ = &Start().state;
        other_ = &Start().state;
    }

    Bundle memory_;
    Bundle* one_ = &memory_;
    Bundle* other_ = &memory_;
};

#define TEST_BOTH_FORMS(suite) \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(Form::Memory, Form::Cluster), testing::PrintToStringParamName())

}  // namespace state
