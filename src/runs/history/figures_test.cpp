/*
 * Checks the figures against rows that are written straight into the tables of a real database.
 * `StoreRuns` adds runs without nodes for the totals of a project, and `StoreInstance` adds a run
 * with one node instance for the figures of a workflow. Rows of a second project and a second
 * workflow have values that would change the results if a query took them in.
 */
#include "runs/history/figures.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "runs/records/app_inst.h"
#include "runs/records/execution.h"
#include "runs/schema.h"

namespace runs {
namespace {

class FiguresTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // Skipping in `SetUp` also keeps the test's body from running, which would otherwise use
        // the empty optionals below.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        databases_.emplace(home_->Open());
        databases_->Main().Prepare(Tables());
        figures_.emplace(*databases_);
    }

    void StoreRuns(const std::string& project, std::string_view status, int count) {
        databases_->Main().Write([&](storage::Connection& connection) {
            for (; count > 0; --count) {
                // `last_` goes up over the whole test, so uids differ between projects and calls
                // too.
                Execution run{.uid = std::to_string(++last_), .project = project, .status = std::string(status)};
                connection.Insert(run);
            }
        });
    }
    void StoreInstance(std::string_view status, std::int64_t cost, std::int64_t workflow = 7,
                       const std::string& project = "p") {
        databases_->Main().Write([&](storage::Connection& connection) {
            // The run keeps its default status, since the figures for nodes go by the status of
            // the instance.
            Execution run{.workflowId = workflow, .uid = std::to_string(++last_), .project = project};
            connection.Insert(run);
            // The uid is what the queries join the two tables by.
            AppInst instance{.executionUid = run.uid, .nodeId = "n", .status = std::string(status), .cost = cost};
            connection.Insert(instance);
        });
    }

    // Members are destroyed in reverse order, so the figures go before the databases they refer
    // to, and these before their files.
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    std::optional<Figures> figures_;
    int last_ = 0;
};
ON_EACH_DATABASE(FiguresTest);

TEST_P(FiguresTest, CountTheRunsOfAProject) {
    EXPECT_EQ(json::Text(json::ToValue(figures_->GetExecutionInfo("p"))),
              R"({"todo":0,"doing":0,"done":0,"error":0,"pause":0,"stop":0,"stopping":0,"resume":0})");
    int count = 0;
    // Each status gets a different number of runs, 1 to 8, so two fields that were mixed up would
    // show.
    for (const char* status : {"todo", "doing", "done", "error", "pause", "stop", "stopping", "resume"})
        StoreRuns("p", status, ++count);
    // If the project were ignored, "done" would be 12 instead of 3.
    StoreRuns("q", "done", 9);
    EXPECT_EQ(json::Text(json::ToValue(figures_->GetExecutionInfo("p"))),
              R"({"todo":1,"doing":2,"done":3,"error":4,"pause":5,"stop":6,"stopping":7,"resume":8})");
}

TEST_P(FiguresTest, TellHowANodeDoes) {
    const auto costs = [&] { return json::Text(json::ToValue(figures_->GetAppInstCostInfo("p", 7, "n"))); };
    EXPECT_EQ(costs(), R"({"min":0,"max":0,"avg":0})");
    // These add up to 161, so the average is 53.67, which the whole number below shows as 53.
    for (const int cost : {40, 60, 61}) StoreInstance("done", cost);
    // Their high cost would raise the maximum to 1000 if instances that aren't done counted.
    for (const char* status : {"todo", "todo", "doing", "error", "cancel", "cancel"}) StoreInstance(status, 1000);
    // Done, but in another workflow, and on the next line in another project, so neither may
    // count.
    StoreInstance("done", 1000, 8);
    StoreInstance("done", 1000, 7, "q");

    EXPECT_EQ(costs(), R"({"min":40,"max":61,"avg":53})");
    const auto average = figures_->GetAppInstAvgCostByStatus("p", 7);
    EXPECT_EQ(average.size(), 1U);
    EXPECT_NEAR(average.at("n"), 161 / 3.0, 0.001);
    EXPECT_EQ(json::Text(json::ToValue(figures_->GetAppInstStatusInfo("p", 7, "n"))),
              R"({"running":3,"finished":3,"error":1})");
    EXPECT_EQ(figures_->GetAppInstCountByStatus("p", 7, Status::Cancel),
              (std::map<std::string, std::int64_t>{{"n", 2}}));
}

}  // namespace
}  // namespace runs
