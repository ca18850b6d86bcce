/*
 * Checks which step of which run is given a piece of data that several runs of a workflow come
 * across. The fixture prepares the tables in a test database of the kind under test, and each test
 * builds its own SeenData on it. From there the tests go through single calls of Add, lists given
 * to AddAll, threads that compete for the same data, the time of a call in a full table, and what
 * ForgetRest leaves. The flags that come back are in the order of the data passed in.
 */
#include "runs/kept/seen_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "accounts/test_accounts.h"
#include "runs/schema.h"
#include "workflows/schema.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

class SeenDataTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // The skip returns from SetUp before the pointers are set, and the body of the test
        // doesn't run then.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
    }

    // Members are destroyed in reverse order, so the open databases go before the home they were
    // opened from.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
};
ON_EACH_DATABASE(SeenDataTest);

// Only the run is set, so two calls with the same uid give the same step. A test that needs two
// steps of one run sets the node as well.
InstanceKey Step(const std::string& uid) { return {.executionUid = uid}; }

TEST_P(SeenDataTest, IsNewOnceForEachWorkflow) {
    SeenData seen(*databases_);
    EXPECT_TRUE(seen.Add(12, "order 1", Step("run 1")));
    EXPECT_TRUE(seen.Add(12, "order 1", Step("run 1"))) << "the same step again, after a crash";
    EXPECT_FALSE(seen.Add(12, "order 1", Step("run 2")));
    EXPECT_TRUE(seen.Add(12, "order 2", Step("run 2")));
    // Run 2 was refused this very data in workflow 12, but what one workflow has seen doesn't
    // count for another.
    EXPECT_TRUE(seen.Add(112, "order 1", Step("run 2")));
}

// The last argument names the run that is being repeated. A repetition gets what the same step got
// in that run, and is refused what that step was refused.
TEST_P(SeenDataTest, ARepetitionGetsWhatTheFirstRunGot) {
    using Flags = std::vector<bool>;
    SeenData seen(*databases_);
    const InstanceKey other_step{.executionUid = "2", .nodeId = "other"};
    EXPECT_TRUE(seen.Add(12, "order 1", Step("1")));
    EXPECT_TRUE(seen.Add(12, "order 1", Step("2"), "1"));
    EXPECT_TRUE(seen.Add(12, "order 1", Step("2"), "1")) << "again after a crash";
    EXPECT_FALSE(seen.Add(12, "order 1", other_step, "1")) << "it comes twice in the same run";
    // Run 2 has taken the data as a repetition by now, and that must not use up the claim of run
    // 1, or a second repetition would go without.
    EXPECT_TRUE(seen.Add(12, "order 1", Step("3"), "1")) << "the first run is repeated once more";
    EXPECT_FALSE(seen.Add(12, "order 1", Step("4")));
    EXPECT_FALSE(seen.Add(12, "order 1", Step("5"), "4")) << "the run that it repeats didn't get it either";

    const std::string found[] = {"a", "b"};
    seen.AddAll(12, found, Step("1"));
    seen.Add(12, "d", Step("4"));
    const std::string later[] = {"b", "c", "d"};
    // Run 1 got "b", nobody has had "c" yet, and "d" went to run 4, hence true, true, false.
    EXPECT_EQ(seen.AddAll(12, later, Step("2"), "1"), (Flags{true, true, false}));
    // Run 2 left "a" out of its list, but it is another step than the one that took "a", so the
    // claim of run 1 stays and run 4 is refused.
    EXPECT_FALSE(seen.Add(12, "a", Step("4"))) << "it was dealt with, although the feed has dropped it";
}

TEST_P(SeenDataTest, OneOfManyGetsIt) {
    SeenData seen(*databases_);
    for (int round = 0; round < 10; ++round) {
        std::atomic<int> winners = 0;
        {
            // The threads join at the end of this block, so the count is final when it is
            // compared. Each round has data of its own, and the flag adds 1 for a winner and 0 for
            // a loser.
            std::vector<std::jthread> threads;
            for (int number = 0; number < 8; ++number)
                threads.emplace_back(
                    [&, number] { winners += seen.Add(1, std::to_string(round), Step(std::to_string(number))); });
        }
        EXPECT_EQ(winners, 1);
    }
}

TEST_P(SeenDataTest, ManyAtOnceAreTakenLikeEach) {
    using Flags = std::vector<bool>;
    SeenData seen(*databases_);
    const std::string first[] = {"a", "b", "c"};
    EXPECT_EQ(seen.AddAll(12, first, Step("1")), (Flags{true, true, true}));
    const std::string later[] = {"d", "b", "e"};
    EXPECT_EQ(seen.AddAll(12, later, Step("2")), (Flags{true, false, true}));
    // The first step runs again after a crash, and "c" has gone meanwhile: nobody has got it.
    const std::string again[] = {"b", "a", "d"};
    // Here the same step comes back, not a repetition: it keeps "a" and "b", while "d" belongs to
    // run 2. Its new list lacks "c", which is thereby free for run 3.
    EXPECT_EQ(seen.AddAll(12, again, Step("1")), (Flags{true, true, false}));
    EXPECT_TRUE(seen.Add(12, "c", Step("3")));
}

TEST_P(SeenDataTest, ManyAtOnceGoToOneOfManyCallers) {
    SeenData seen(*databases_);
    std::vector<std::string> data;
    for (int number = 0; number < 700; ++number) data.push_back(std::to_string(number));
    std::atomic<int> taken = 0;
    {
        std::vector<std::jthread> threads;
        for (int number = 0; number < 4; ++number)
            threads.emplace_back([&, number] {
                const auto is_new = seen.AddAll(1, data, Step(std::to_string(number)));
                taken += static_cast<int>(std::ranges::count(is_new, true));
            });
    }
    // More than 700 would mean that two callers got the same entry, fewer that an entry was
    // refused to all four.
    EXPECT_EQ(taken, 700);
}

TEST_P(SeenDataTest, AStepTakesNoLongerAfterManyEntries) {
    if (GetParam() == storage::TestDatabase::Kind::Mysql) GTEST_SKIP() << "it takes too long to fill";
    databases_->Main().Write([](storage::Connection& connection) {
        // The recursion yields 1 to 200000, one row each, all in workflow 1 and each seen by a run
        // of its own, so none belongs to the step that is timed.
        connection.Execute(
            "insert into de_duplicate_data (workflow_id, md5, seen_by) with recursive numbers(n) as "
            "(select 1 union all select n+1 from numbers where n<200000) select 1, n, 'run ' || n from numbers");
    });
    SeenData seen(*databases_);
    const std::vector<std::string> none;
    const auto begin = std::chrono::steady_clock::now();
    for (int time = 0; time < 100; ++time) seen.AddAll(1, none, Step("new"));
    // For 100 calls this leaves 5 ms each on average.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(500));
}

TEST_P(SeenDataTest, WhatADeletedWorkflowHasSeenGoesWithItsLastTrace) {
    databases_->Main().Prepare(workflows::Tables());
    databases_->Main().Write([](storage::Connection& connection) {
        // No id is given: the test counts on the new table giving 1 to this workflow. Workflow 2
        // exists only in the history, 3 nowhere, and 0 stands for no workflow.
        workflows::Workflow kept{.name = "kept"};
        connection.Insert(kept);
        workflows::WorkflowHistory has_runs;
        has_runs.workflowId = 2;
        connection.Insert(has_runs);
    });
    SeenData seen(*databases_);
    // Gives all rows the same age, cleans up, and returns the workflows that still have rows.
    const auto left = [&](base::Time then) {
        databases_->Main().Write([&](storage::Connection& connection) {
            connection.Execute("update de_duplicate_data set create_at=?", then);
        });
        seen.ForgetRest({});
        return databases_->Main().Read([](storage::Connection& connection) {
            return connection.List<std::int64_t>("select distinct workflow_id from de_duplicate_data order by 1");
        });
    };
    for (const std::int64_t workflow : {0, 1, 2, 3}) seen.Add(workflow, "order", Step("1"));
    using Ids = std::vector<std::int64_t>;
    EXPECT_EQ(left(base::Now()), (Ids{0, 1, 2})) << "a test may still need it";
    // Age matters only for 0 here: its row outlives the first cleaning and goes when it is two
    // days old. The row of 3 went at once, and 1 and 2 stay at either age.
    EXPECT_EQ(left(base::Now() - std::chrono::days(2)), (Ids{1, 2}));
}

}  // namespace
}  // namespace runs
