/*
 * Checks RunCounts on each kind of test database, with stored runs and with ended ones. Stored
 * runs are inserted as rows, while ended runs are handed to Counters by End and leave no row of
 * their own. The tests for ended runs ask before and after the counters are written and after a
 * restart, because the answer must not depend on where a count is kept at the moment.
 */
#include "runs/history/run_counts.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "runs/history/counters.h"
#include "runs/history/date_range.h"
#include "runs/records/execution.h"
#include "runs/schema.h"
#include "workflows/document/test_types.h"

namespace runs {
namespace {

class RunCountsTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // SetUp does the work of a constructor because a test can only be skipped from here or its
        // body. The members are optional for that reason: they stay empty when there is no MySQL.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        databases_.emplace(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_.emplace(*databases_);
        definitions_.emplace(*workflows_, workflows::TestTypes());
        counters_.emplace(*databases_);
    }

    void End(Execution row, Status status = Status::Done) {
        // The engine "fast" keeps the run out of the stored rows, so that only the counters know
        // of it.
        row.engine = kFast;
        if (row.project.empty()) row.project = "p";
        runs::Run run(row, definitions_->Get(R"({"apps":[{"instId":"a","template":"do-nothing"}]})"));
        run.status = status;
        // The end decides the day that a run counts for, here today.
        run.endAt = base::Now();
        counters_->Closed(run);
    }
    void Restart() {
        // Destroying the counters writes what they still hold. The new ones start with nothing in
        // memory and must find it in the database.
        counters_.reset();
        counters_.emplace(*databases_);
    }
    RunCounts Counts() { return {*databases_, *counters_}; }
    std::int64_t RowsOf(const std::string& table) {
        return databases_->Main().Read([&](storage::Connection& connection) {
            return connection.Value<std::int64_t>("select count(*) from " + table).value();
        });
    }

    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    std::optional<workflows::Workflows> workflows_;
    std::optional<workflows::Definitions> definitions_;
    std::optional<Counters> counters_;
};
ON_EACH_DATABASE(RunCountsTest);

TEST_P(RunCountsTest, StoredRunsCountByTheirStatus) {
    // With no runs at all, neither the rate nor the average may divide by zero.
    const StoredCounts none = Counts().CountStored("p");
    EXPECT_EQ(std::tuple(none.Total(), none.SuccessRate(), none.AverageTime()), std::tuple(0, 0, 0));
    int last = 0;
    const auto store = [&](const std::string& project, Status status, std::int64_t count) {
        databases_->Main().Write([&](storage::Connection& connection) {
            for (; count > 0; --count) {
                // The number goes on across calls, so no two runs share a uid.
                Execution run{.uid = std::to_string(++last),
                              .project = project,
                              .status = std::string(Text(status)),
                              .startAt = "2026-03-02 09:05:07.000",
                              .endAt = "2026-03-02 09:05:08.500"};
                connection.Insert(run);
            }
        });
    };
    StatusCounts expected;
    // Gives the first status one run, the second two and so on, so that a mix-up of statuses would
    // show. The eight statuses make 1 + 2 + ... + 8 = 36 runs.
    for (std::int64_t count = 0; const Status status : kRunStatuses) store("p", status, expected[status] = ++count);
    store("q", Status::Done, 9);
    const StoredCounts stored = Counts().CountStored("p");
    EXPECT_EQ(stored.byStatus, expected);
    EXPECT_EQ(std::pair(stored.Total(), stored.today), std::pair(36L, 36L));
    // Six runs are "done" and seven failed: 6000 / 13 is cut to 461, which is 46.1 percent. Each
    // took from 7.000 to 8.500 seconds, so the average is 1500 milliseconds.
    EXPECT_EQ(std::pair(stored.SuccessRate(), stored.AverageTime()), std::pair(46.1, 1500L)) << "6 of 13";
}

TEST_P(RunCountsTest, EndedRunsCountOnceAndForEver) {
    const auto dates = GetDateRange(DateDaysAgo(1), DateDaysAgo(0));
    for (int run = 0; run < 3; ++run) End({.workflowId = 7});
    End({.workflowId = 8}, Status::Error);
    End({.workflowId = 7}, Status::Stop);
    // Has no stored workflow and is missing from the counts: "p" has three "done" runs below, not
    // four.
    End({.workflowId = 0});
    End({.workflowId = 9, .project = "q"});
    using Days = std::vector<std::int64_t>;
    // The first round finds the counts in memory, the second in the table. The third comes after a
    // write with nothing new, which must not add them again.
    for (int flush = 0; flush < 3; ++flush) {
        EXPECT_EQ(Counts().CountEnded("p", 7, dates).done, (Days{0, 3}));
        EXPECT_EQ(Counts().CountEnded("p", 8, dates).done, (Days{0, 0}));
        EXPECT_EQ(Counts().CountEnded("p", 0, dates).done, (Days{0, 3}));
        EXPECT_EQ(Counts().CountEnded("p", 0, dates).error, (Days{0, 1}));
        EXPECT_EQ(Counts().CountEnded("p", 0, {dates[0]}).done, (Days{0}));
        EXPECT_EQ(Counts().CountEverEnded("p", 7), (StatusCounts{{Status::Done, 3}, {Status::Stop, 1}}));
        counters_->CacheDailyStatisticToDB();
    }
    End({.workflowId = 7});  // written when the server ends
    Restart();
    EXPECT_EQ(Counts().CountEnded("p", 0, dates).done, (Days{0, 4}));
    // One row for each workflow, status and day: 7 "done", 7 stopped, 8 failed and 9 of project
    // "q". The fourth "done" run of 7 raised the number in an existing row.
    EXPECT_EQ(RowsOf("daily_exec_count"), 4);
}

TEST_P(RunCountsTest, CallersCountByPlace) {
    const std::string today = DateDaysAgo(0);
    const auto callers = [&](const std::string& project, std::int64_t workflow_id, const std::string& date) {
        return Counts().CountCallers(project, workflow_id, {date}).byCountry;
    };
    End({.workflowId = 7, .ipCountry = "Germany", .ipProvince = "Munich"});
    End({.workflowId = 7, .ipCountry = "Singapore", .ipProvince = "Singapore"});
    counters_->CacheDailyStatisticToDB();
    // Stays in memory while the first two are written, so Germany's 2 is made up of both sources.
    End({.workflowId = 7, .ipCountry = "Germany"});
    // Came from no known country and appears nowhere in the result.
    End({.workflowId = 7});
    const std::map<std::string, std::int64_t> expected = {{"Germany", 2}, {"Singapore", 1}};
    EXPECT_EQ(callers("p", 7, today), expected);
    Restart();
    EXPECT_EQ(callers("p", 7, today), expected);
    EXPECT_TRUE(callers("p", 8, today).empty());
    EXPECT_TRUE(callers("q", 7, today).empty());
    EXPECT_TRUE(callers("p", 7, DateDaysAgo(1)).empty());
    EXPECT_EQ(RowsOf("daily_country_count"), 2);
    // Munich and Singapore: the second run from Germany named no province and added no row.
    EXPECT_EQ(RowsOf("daily_province_count"), 2);
}

}  // namespace
}  // namespace runs
