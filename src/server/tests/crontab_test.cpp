/*
 * Tests that schedules start workflows at the right seconds: once for each due moment, also with
 * two processes, after a restart or while the database is out of reach. Saving goes through a
 * WorkflowSaver that is bound to one Schedules; a further Schedules on the same databases plays a
 * second process. Firing needs Start with a Scheduler, after which the tests let real time pass
 * and compare the log of due moments with the stored runs.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "accounts/test_accounts.h"
#include "server/tests/test_services.h"
#include "triggers/schedules/schedules.h"
#include "workflows/workflow_saver.h"

namespace server {
namespace {

using namespace std::chrono_literals;
using accounts::FailureOf;

std::int64_t UnixNow() { return std::chrono::floor<std::chrono::seconds>(base::Now()).time_since_epoch().count(); }

class CrontabTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    // A skip returns from here before anything is made, so the members stay empty.
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        services_ = std::make_unique<TestServices>(*home_);
        schedules_ = std::make_unique<triggers::Schedules>(*databases_, services_->runs);
        saver_ =
            std::make_unique<workflows::WorkflowSaver>(*databases_, state_, services_->workflows, services_->types);
        // Only this Schedules hears of a save from the saver. Others have to call Sync, or stay
        // behind on purpose.
        saver_->Bind(*schedules_);
    }

    static workflows::WorkflowData Document(const std::string& expression, bool enabled = true) {
        workflows::WorkflowData document{.name = "Report", .enabled = enabled, .engine = "standard"};
        document.apps.push_back({.instId = "start",
                                 .name = "Start",
                                 .template_ = "crontab",
                                 .positions = {0, 0},
                                 .parameters = {{"expr", expression}, {"allow_repeated", true}}});
        return document;
    }
    std::vector<triggers::CrontabLog> Log() {
        return databases_->Main().Read(
            [](storage::Connection& connection) { return connection.Select<triggers::CrontabLog>("order by due"); });
    }
    // Leaves out runs that ended in error, so comparing this with the size of the log also finds a
    // due moment whose run has failed.
    std::int64_t CountRuns() {
        return databases_->Main().Read([](storage::Connection& connection) {
            return connection.Count<runs::Execution>("where status<>?", runs::Text(runs::Status::Error));
        });
    }
    // As if the schedule had been saved a day ago.
    void MakeOld() {
        databases_->Main().Write([](storage::Connection& connection) {
            connection.Update<triggers::Crontab>("since=since-86400 where id>0");
        });
    }

    // Destroyed from the bottom up: the saver and the schedules go before the services and
    // databases that they refer to, and the database's home goes last.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<TestServices> services_;
    std::unique_ptr<triggers::Schedules> schedules_;
    std::unique_ptr<workflows::WorkflowSaver> saver_;
};
ON_EACH_DATABASE(CrontabTest);

TEST_P(CrontabTest, MistakesAreRefusedOnSaving) {
    // The workflow is switched off, and the expression is checked all the same.
    EXPECT_EQ(FailureOf([&] { saver_->CreateWorkflow("en", "p", "ann", Document("61 * * * *", false)); }),
              "requestError.invalidParams: minute field(61) invalid");
    auto number = Document("");
    // The expression is a number here and not a string, which must give a proper message, too.
    number.apps[0].parameters["expr"] = 5;
    EXPECT_EQ(FailureOf([&] { saver_->CreateWorkflow("en", "p", "ann", number); }),
              "requestError.invalidParams: invalid crontab expr");
    // A refused save leaves no workflow behind.
    EXPECT_EQ(services_->workflows.GetWorkflowList({.project = "p"}).total, 0);

    // One from another time can be switched off, but not on.
    const auto old =
        services_->workflows.Store(workflows::MakeWorkflow("p", "ann", number, services_->types), "", "ann").id;
    // The call switches to the other state and returns the new one. The workflow was on, so the
    // first call turns it off, and the second would turn it on.
    EXPECT_FALSE(saver_->EnabledWorkflow("p", "ann", old));
    EXPECT_EQ(FailureOf([&] { saver_->EnabledWorkflow("p", "ann", old); }),
              "requestError.invalidParams: invalid crontab expr");
}

// Two processes fire for the same rows, while people save the workflow again and again.
TEST_P(CrontabTest, EachSecondHasOneRun) {
    triggers::Schedules other(*databases_, services_->runs);
    // The schedulers are declared after `other`, so they are destroyed first and don't outlive
    // what they call.
    triggers::Scheduler one;
    triggers::Scheduler two;
    schedules_->Start(one);
    other.Start(two);
    const auto id = saver_->CreateWorkflow("en", "p", "ann", Document("* * * * * *")).id;
    other.Sync();
    // The first full second in which both processes know the schedule. The current one may already
    // be partly over.
    const auto first = UnixNow() + 1;
    for (int round = 0; UnixNow() < first + 3; ++round) {
        // Two ways of writing the same schedule.
        auto document = Document(round % 2 ? "* * * * * *" : "*/1 * * * * *");
        document.workflowId = id;
        saver_->ModifyWorkflow("en", "p", "ann", document);
        other.Sync();
    }
    // After this no new second may start. The pause below gives a late start the time to show up
    // in the log.
    EXPECT_FALSE(saver_->EnabledWorkflow("p", "ann", id));
    const auto last = UnixNow();
    other.Sync();
    std::this_thread::sleep_for(1500ms);

    const auto log = Log();
    std::vector<std::int64_t> dues;
    for (const auto& row : log) dues.push_back(row.due);
    // Second `last` itself may have fired or not, so it's left out. With first = 100 and last =
    // 103, the seconds 100, 101 and 102 must be there once each, and 103 may be.
    for (std::int64_t due = first; due < last; ++due) EXPECT_EQ(std::ranges::count(dues, due), 1) << due - first;
    EXPECT_LE(dues.back(), last);
    EXPECT_EQ(CountRuns(), std::int64_t(log.size()));
}

TEST_P(CrontabTest, AProcessThatMissedAChangeStartsNothingByTheOldExpression) {
    auto document = Document("* * * * * *");
    document.workflowId = saver_->CreateWorkflow("en", "p", "ann", document).id;
    triggers::Schedules unaware(*databases_, services_->runs);
    triggers::Scheduler scheduler;
    // Only this one has a scheduler; schedules_ learns of the change but doesn't fire. So what the
    // log shows comes from the process that wasn't told.
    unaware.Start(scheduler);
    while (Log().empty()) std::this_thread::sleep_for(20ms);

    // Due only on the 29th of February, so a start in the next seconds could only come from the
    // old expression.
    document.apps[0].parameters["expr"] = "0 0 29 2 *";
    saver_->ModifyWorkflow("en", "p", "ann", document);
    const auto changed = UnixNow();
    std::this_thread::sleep_for(1500ms);
    EXPECT_LE(Log().back().due, changed);
}

TEST_P(CrontabTest, ARestartMakesUpForWhatWasMissedOnce) {
    // Due a few minutes ago, and again in an hour.
    const auto minute = (UnixNow() / 60 + 60 - 5) % 60;
    const auto id = saver_->CreateWorkflow("en", "p", "ann", Document(fmt::format("{} * * * *", minute))).id;
    for (int start = 0; start < 2; ++start) {
        triggers::Scheduler scheduler;
        schedules_->Start(scheduler);
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_EQ(Log().size(), 0u) << "it wasn't in force then";

    // The due moment five minutes ago now lies after the time of saving, and so do those of the
    // hours before it.
    MakeOld();
    // The first start makes up for the whole day with one run. The second finds that moment in the
    // log and adds nothing.
    for (int start = 0; start < 2; ++start) {
        triggers::Schedules after_restart(*databases_, services_->runs);
        triggers::Scheduler scheduler;
        after_restart.Start(scheduler);
        std::this_thread::sleep_for(50ms);
    }
    ASSERT_EQ(Log().size(), 1u);
    // Five fields name no second, so the id of the workflow gives it: id 61 would start at second
    // 1 of the minute.
    EXPECT_EQ(Log()[0].due % 60, id % 60);
    EXPECT_EQ(CountRuns(), 1);
}

// Two processes fire. One schedule is due each second, the other three times and then not for an hour.
TEST_P(CrontabTest, AnOutageIsMadeUpForOnce) {
    while (UnixNow() % 60 > 50) std::this_thread::sleep_for(100ms);
    triggers::Schedules other(*databases_, services_->runs);
    triggers::Scheduler one;
    triggers::Scheduler two;
    schedules_->Start(one);
    const auto last = UnixNow() + 4;
    // The minute must not turn between the three seconds, which the wait at the top ensures. If
    // it's second 10 now, `last` is at second 14 and the range is 12-14.
    const auto second = last % 60;
    const auto hourly =
        saver_
            ->CreateWorkflow("en", "p", "ann",
                             Document(fmt::format("{}-{} {} * * * *", second - 2, second, last / 60 % 60)))
            .id;
    saver_->CreateWorkflow("en", "p", "ann", Document("* * * * * *"));
    other.Start(two);
    const auto rename = [&](const char* from, const char* to) {
        databases_->Main().Write([&](storage::Connection& connection) {
            connection.Execute(fmt::format("alter table {} rename to {}", from, to));
        });
    };
    // Without its table no due moment can be logged, so both processes fail to fire until it's
    // back.
    rename("crontab_log", "crontab_log_away");
    const auto begin = UnixNow();
    // One second past `last`, so that the three moments of the hourly schedule lie within the
    // outage.
    std::this_thread::sleep_until(base::Time(std::chrono::seconds(last + 1)));
    rename("crontab_log_away", "crontab_log");
    const auto end = UnixNow();
    std::this_thread::sleep_until(base::Time(std::chrono::seconds(last + 12)));

    std::vector<std::int64_t> made_up;
    for (const auto& row : Log())
        if (row.workflowId == hourly) made_up.push_back(row.due);
        else EXPECT_TRUE(row.due <= begin || row.due >= end - 1) << row.due - begin;
    // Of three missed moments only the latest is made up for. The other schedule may start for the
    // last second of the outage, but not for those before.
    EXPECT_EQ(made_up, std::vector{last});
    // A start that failed during the outage must not leave a run without its row in the log.
    EXPECT_EQ(CountRuns(), std::int64_t(Log().size()));
}

TEST_P(CrontabTest, SecondsThatWaitForTheDatabaseDoNotAllStartAtOnce) {
    triggers::Schedules other(*databases_, services_->runs);
    triggers::Scheduler one;
    triggers::Scheduler two;
    schedules_->Start(one);
    const auto id = saver_->CreateWorkflow("en", "p", "ann", Document("* * * * * *")).id;
    other.Start(two);
    while (Log().empty()) std::this_thread::sleep_for(20ms);
    const auto begin = UnixNow();
    // Claims the next five seconds in a transaction that stays open and is then rolled back. Both
    // processes have to wait for it, and afterwards find those seconds free.
    const auto hold_up = [&](storage::Connection& connection) {
        for (std::int64_t due = begin + 1; due <= begin + 5; ++due) {
            triggers::CrontabLog row{.workflowId = id, .due = due};
            connection.Insert(row);
        }
        std::this_thread::sleep_for(5s);
        base::ThrowInternal("none of this has happened");
    };
    EXPECT_THROW(databases_->Main().Write(hold_up), base::Error);
    const auto end = UnixNow();
    std::this_thread::sleep_for(2s);
    const auto log = Log();
    EXPECT_GT(log.back().due, end);
    // With begin = 100 and end = 105, the seconds 101 to 103 must be missing: the processes waited
    // for them, but they are too old to start now.
    for (const auto& row : log) EXPECT_TRUE(row.due <= begin || row.due >= end - 1) << row.due - begin;
}

}  // namespace
}  // namespace server
