/*
 * Parks a three-node run at its callback on a real MySQL database, then changes the week, the
 * setting or the tables under it. Restart builds the services with a given setting, StartWaiting
 * creates the run and catches its token, and ExpectToEndIn answers the token and checks which
 * tables hold the rows. The members uid_ and token_ carry the run between these steps, while home_
 * keeps the database alive across restarts. A default Week stands for the base tables.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "runs/history/archive.h"
#include "runs/tests/test_rows.h"
#include "server/tests/test_services.h"

// Whatever happens to the calendar or to the setting, an open run keeps all its rows in one place and ends there.
namespace server {
namespace {

using namespace std::chrono_literals;
using runs::Week;
using storage::Connection;

class RunsInWeeklyTables : public testing::Test {
protected:
    void SetUp() override {
        // The skip returns from here and keeps gtest from running the test body, so nothing
        // touches the empty home_.
        if (!storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(storage::TestDatabase::Kind::Mysql);
    }

    void Restart(bool split) {
        // Whatever the old services held only in memory is gone from here on, and the new ones
        // have just the database to go on.
        services_.reset();
        config::CmdFlag flag;
        flag.enableSplitTable = split;
        flag.partitionCount = 3;
        services_.emplace(*home_, flag);
    }

    // A run of three nodes that waits at the second for a callback.
    void StartWaiting(Week week) {
        workflows::WorkflowData document{.name = "waits"};
        document.apps = {
            {.instId = "a", .name = "a", .template_ = "start-trigger", .positions = {0, 0}, .connections = {"b"}},
            {.instId = "b", .name = "b", .template_ = "callback", .positions = {0, 0}, .connections = {"c"}},
            {.instId = "c", .name = "c", .template_ = "do-nothing", .positions = {0, 0}}};
        uid_ = services_->runs.CreateExecution(StartOf(document, runs::kStandard));
        token_.clear();
        // The run moves on in other threads, so its token is polled for, at least 10 s (2000 times
        // 5 ms). max() gives one row even when no node has a token yet, and a real token sorts
        // after an empty one.
        for (int tries = 0; tries < 2000 && token_.empty(); ++tries) {
            std::this_thread::sleep_for(5ms);
            token_ = Value("select max(trigger_token) from app_inst" + week.Suffix());
        }
        // A failed assertion leaves only this method, which is why the tests call it within
        // ASSERT_NO_FATAL_FAILURE.
        ASSERT_FALSE(token_.empty());
    }

    void ExpectToEndIn(Week week) {
        ASSERT_EQ(services_->runs.Answer(token_, R"({"word":"marmalade"})").answered, runs::Runs::Answered::Yes);
        ASSERT_TRUE(services_->closings.WaitFor(uid_));
        // Each row gives its node and status run together, so one list shows that the three rows
        // are in this table, once each and in order.
        EXPECT_EQ(Value("select group_concat(node_id, status order by id) from app_inst" + week.Suffix()),
                  "adone,bdone,cdone");
        EXPECT_EQ(Value("select status from execution" + week.Suffix()), "done");
        EXPECT_EQ(services_->runs.Reader().GetExecutionById("p", uid_).value().execution.status, "done");
        // The token must still be found after the run has ended, or a second answer couldn't be
        // told from an unknown one.
        EXPECT_EQ(services_->runs.Answer(token_, "{}").answered, runs::Runs::Answered::Repeated);
        runs::History& history = services_->assembly.runs.archive.history;
        // The word came in with the answer, and a total of 1 means the history finds the run
        // without counting it twice.
        EXPECT_EQ(history.GetExecutionList({.project = "p", .keyword = "marmalade"}).total, 1);
    }

    std::string Value(const std::string& sql) {
        return home_->Open()->Read(
            [&](Connection& connection) { return connection.Value<std::string>(sql).value_or(""); });
    }
    void Execute(const std::string& sql) {
        home_->Open()->Write([&](Connection& connection) { connection.Execute(sql); });
    }

    // Read once for each test, so its steps name the same tables.
    const Week now_ = Week::Of(base::Now());
    std::string uid_;
    std::string token_;
    // Declared before services_, which use it, and therefore destroyed after them.
    std::optional<storage::TestDatabase> home_;
    std::optional<TestServices> services_;
};

TEST_F(RunsInWeeklyTables, OneThatWaitsOverMondayStaysInItsWeek) {
    Restart(true);
    ASSERT_NO_FATAL_FAILURE(StartWaiting(now_));
    // The services must be gone before the rows change, or they could still write under the old
    // uid.
    services_.reset();

    // The clock can't be put forward, so the run is moved back.
    uid_ = runs::UidAt(runs::WeeksAgo(1));
    const Week last = Week::OfRun(uid_);
    // The token begins with the week, just as the uid tells it, so both have to move or they would
    // point to different tables.
    token_.replace(0, Week::kLength, last.Text());
    // The rename takes this week's tables away and needs last week's not to exist yet.
    for (const char* table : {"execution", "app_inst"})
        Execute(fmt::format("rename table {0}{1} to {0}{2}", table, now_.Suffix(), last.Suffix()));
    Execute(fmt::format("update execution{} set uid='{}'", last.Suffix(), uid_));
    Execute(fmt::format("update open_run set uid='{}'", uid_));
    Execute(fmt::format("update delay_appinst_queue set execution_uid='{}'", uid_));
    // Only b waits, so only b gets the changed token back.
    Execute(fmt::format("update app_inst{} set execution_uid='{}', trigger_token=if(node_id='b','{}','')",
                        last.Suffix(), uid_, token_));

    Restart(true);
    ExpectToEndIn(last);
    // The old table was renamed away, so this one has been made anew since, and no row of the run
    // may have gone into it.
    EXPECT_EQ(Value("select count(*) from app_inst" + now_.Suffix()), "0");
}

TEST_F(RunsInWeeklyTables, SwitchingSplittingOnLeavesAnOpenRunInTheBaseTables) {
    Restart(false);
    ASSERT_NO_FATAL_FAILURE(StartWaiting(Week()));
    Restart(true);
    ExpectToEndIn(Week());
}

TEST_F(RunsInWeeklyTables, SwitchingSplittingOffLeavesAnOpenRunInItsWeek) {
    Restart(true);
    ASSERT_NO_FATAL_FAILURE(StartWaiting(now_));
    Restart(false);
    ExpectToEndIn(now_);
}

TEST_F(RunsInWeeklyTables, MissingTablesAreMadeWithoutFailingTheRun) {
    Restart(true);
    // There is no "if exists", so the tables must be there once the services have started; they
    // then vanish beneath running services.
    Execute(fmt::format("drop table execution{0}, app_inst{0}", now_.Suffix()));
    ASSERT_NO_FATAL_FAILURE(StartWaiting(now_));
    ExpectToEndIn(now_);
}

}  // namespace
}  // namespace server
