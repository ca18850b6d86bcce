/*
 * Checks the node figures on each kind of test database. One test inserts executions straight into
 * the tables and compares costs, totals and status counts. The other drives the counters and
 * expects the same run counts while some are still unwritten and after the counters are rebuilt.
 */
#include "runs/history/node_figures.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "runs/history/counters.h"
#include "runs/records/app_inst.h"
#include "runs/records/execution.h"
#include "runs/schema.h"
#include "workflows/document/test_types.h"

namespace runs {
namespace {

class NodeFiguresTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // GTEST_SKIP returns from SetUp and keeps the test body from running, so the optionals
        // left empty here aren't dereferenced.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        databases_.emplace(home_->Open());
        databases_->Main().Prepare(Tables());
        counters_.emplace(*databases_);
        figures_.emplace(*databases_, *counters_);
    }

    // Each call stores a new run with its own uid and one execution of node "n", so calls and
    // executions match one to one.
    void StoreInstance(std::string_view status, std::int64_t cost, std::int64_t workflow = 7,
                       const std::string& project = "p") {
        databases_->Main().Write([&](storage::Connection& connection) {
            Execution run{.workflowId = workflow, .uid = std::to_string(++last_), .project = project};
            connection.Insert(run);
            AppInst instance{.executionUid = run.uid, .nodeId = "n", .status = std::string(status), .cost = cost};
            connection.Insert(instance);
        });
    }

    // Members are destroyed in reverse order, so figures_ and counters_ go before the databases
    // they refer to.
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    std::optional<Counters> counters_;
    std::optional<NodeFigures> figures_;
    int last_ = 0;
};
ON_EACH_DATABASE(NodeFiguresTest);

TEST_P(NodeFiguresTest, TellHowANodeDoes) {
    const auto costs = [&] { return json::Text(json::ToValue(figures_->GetAppInstCostInfo("p", 7, "n"))); };
    EXPECT_EQ(costs(), R"({"min":0,"max":0,"avg":0})");
    for (const int cost : {40, 60, 61}) StoreInstance("done", cost);
    // The cost of 1000 would show up in max if these statuses counted towards it.
    for (const char* status : {"todo", "todo", "doing", "error", "cancel", "cancel"}) StoreInstance(status, 1000);
    StoreInstance("done", 1000, 8);
    StoreInstance("done", 1000, 7, "q");

    // 40 + 60 + 61 is 161, and a third of that, 53.67, is cut to 53.
    EXPECT_EQ(costs(), R"({"min":40,"max":61,"avg":53})");
    const TotalsByNode totals = figures_->GetNodeTotals("p", 7);
    EXPECT_EQ(totals.size(), 1U);
    EXPECT_NEAR(totals.at("n").Average(), 161 / 3.0, 0.001);
    EXPECT_EQ(totals.at("n").byStatus.at("cancel"), 2);
    EXPECT_EQ(json::Text(json::ToValue(figures_->GetAppInstStatusInfo("p", 7, "n"))),
              R"({"running":3,"finished":3,"error":1})");
}

TEST_P(NodeFiguresTest, CountStepsAcrossARestart) {
    workflows::Workflows workflows(*databases_);
    workflows::Definitions definitions(workflows, workflows::TestTypes());
    const std::string long_id(300, 'n');
    const auto definition = definitions.Get(R"({"apps":[{"instId":"a","template":"do-nothing"},{"instId":")" + long_id +
                                            R"(","template":"do-nothing"}]})");
    const auto step = [&](std::int64_t workflow_id, int node) {
        runs::Run run({.workflowId = workflow_id, .project = "p", .engine = "fast"}, definition);
        counters_->NodeRan(run, {.node = node});
    };
    const std::vector<std::string> ids = {long_id, "never", "a"};
    // In workflow 7 the long id ran once and "a" twice, once before and once after the write; the
    // step in workflow 8 doesn't count.
    const std::vector<std::int64_t> expected = {1, 0, 2};
    step(7, 0);
    step(8, 0);
    counters_->CacheDailyStatisticToDB();
    step(7, 0);
    step(7, 1);
    EXPECT_EQ(figures_->GetAppInstCnt(7, ids), expected);
    // The new counters are built in the same optional, so the reference held by figures_ stays
    // usable. They start afresh, so the last two steps must come from the database.
    counters_.reset();
    counters_.emplace(*databases_);
    EXPECT_EQ(figures_->GetAppInstCnt(7, ids), expected);
}

}  // namespace
}  // namespace runs
