/*
 * Tests runs that are spread over weekly tables and the base table: making the tables, listing,
 * counting, summaries, retention and links between weeks. The fixture opens one MySQL database per
 * test, and Open can reopen it with splitting switched off while the data stays. Runs have
 * one-letter or telling names, and most checks compare these names in the order in which they come
 * back. The whole suite runs with and without partitions.
 */
#include "runs/placement/weekly_tables.h"

#include <gtest/gtest.h>

#include <thread>

#include "runs/history/counters.h"
#include "runs/history/history.h"
#include "runs/history/node_figures.h"
#include "runs/history/purge.h"
#include "runs/history/relation_graph.h"
#include "runs/history/run_counts.h"
#include "runs/history/summaries.h"
#include "runs/records/sub_execution.h"
#include "runs/tests/test_rows.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

using storage::Connection;

// The parameter is the number of partitions.
class WeeklyTablesTest : public testing::TestWithParam<int> {
protected:
    void SetUp() override {
        if (!storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(storage::TestDatabase::Kind::Mysql);
        Open(true);
    }
    // Replaces the databases opened before, but keeps home_ and so the stored rows.
    void Open(bool split) { databases_.emplace(OpenWithTables(*home_, split, GetParam())); }

    std::string Add(int weeks_ago, std::string name, std::string status = "done", std::int64_t cost = 0) {
        return Store(databases_->Main(),
                     {.weeksAgo = weeks_ago, .row = Row(std::move(name), std::move(status)), .cost = cost});
    }
    // The run is as old as weeks_ago says, but its row lies in the base table, as if stored before
    // the split.
    std::string AddToBase(int weeks_ago, std::string name, std::string status = "done") {
        return Store(databases_->Main(),
                     {.weeksAgo = weeks_ago, .inBase = true, .row = Row(std::move(name), std::move(status))});
    }
    static Execution Row(std::string name, std::string status) {
        // The search text differs from name and status, so a keyword such as "was done" can match
        // only there.
        return {.workflowId = 1, .name = name, .project = "p", .status = status, .searchText = "was " + status};
    }

    std::string Names(ExecutionFilter filter) {
        filter.project = "p";
        const auto page = History(*databases_).GetExecutionList(filter);
        // The total counts all matches, not just those on the page: "7: g f" is a page of two out
        // of seven.
        std::string names = std::to_string(page.total) + ":";
        for (const ListedExecution& run : page.list) names += " " + run.name;
        return names;
    }
    // Of all weeks, also those that lists leave out. Every run must still have its instance, and no other may be left.
    std::string StoredNames() {
        return databases_->Main().Read([](Connection& connection) {
            std::string names;
            // Goes from the oldest week to the newest, so the names come out in that order.
            ForEachWeek(connection, StoredWeeks(connection), {}, [&](const RunTables& tables) {
                const auto rows = tables.Select<Execution>("where id>0 order by id");
                for (const Execution& row : rows) names += (names.empty() ? "" : " ") + row.name;
                // Compared week by week, so an instance left behind in one table can't make up for
                // one missing in another.
                EXPECT_EQ(tables.Select<AppInst>("where id>0").size(), rows.size());
            });
            return names;
        });
    }
    std::int64_t Number(const std::string& sql) {
        // A query without a value, such as a sum over no rows, throws and so fails the test.
        return databases_->Main().Read(
            [&](Connection& connection) { return connection.Value<std::int64_t>(sql).value(); });
    }
    // A negative number lies ahead: WeekAgo(-1) is next week.
    static Week WeekAgo(int weeks) { return Week::Of(base::Now(), -weeks); }

    // Declared before databases_, so the connections are closed before the test database goes.
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
};

TEST_P(WeeklyTablesTest, AreMadeAheadAndOnNeedWithTheirPartitions) {
    // Opening makes the tables of this week and the next. Older ones appear when a run needs them,
    // like those of three weeks ago below.
    EXPECT_EQ(databases_->Main().Read(ReadWeeks), (std::vector{WeekAgo(0), WeekAgo(-1)}));
    EXPECT_EQ(Names({}), "0:");  // last week's are missing
    Add(3, "a");
    EXPECT_EQ(databases_->Main().Read(ReadWeeks), (std::vector{WeekAgo(3), WeekAgo(0), WeekAgo(-1)}));
    // MySQL lists a table without partitions as one row whose partition_name is null. Counting
    // that column skips it, so the result is 0 and not 1.
    for (const std::string table : {"execution", "app_inst"})
        EXPECT_EQ(Number("select count(partition_name) from information_schema.partitions where "
                         "table_schema=database() and table_name='" +
                         table + WeekAgo(3).Suffix() + "'"),
                  GetParam());
}

TEST_P(WeeklyTablesTest, ListsAndFiguresSpanTwoWeeksAndTheBaseTable) {
    AddToBase(5, "a", "error");
    AddToBase(5, "b");
    // Lists reach back to last week and also take the base table, so this run of two weeks ago is
    // missing from the figures below.
    Add(2, "unlisted");
    Add(1, "c", "done", 40);
    Add(1, "d", "error");
    Add(1, "e", "done", 60);
    Store(databases_->Main(), {.row = {.workflowId = 1, .name = "foreign", .project = "q", .status = "done"}});
    Add(0, "f", "done", 200);
    Add(0, "g", "error");

    // Newest first: g and f are from this week, e, d and c from last week, b and a from the base
    // table. An offset counts across the tables: 4 skips g, f, e and d, and a limit of 3 then
    // takes c from a weekly table and b and a from the base table. The total stays the same on
    // whichever page, even past the end.
    const std::pair<ExecutionFilter, const char*> cases[] = {
        {{}, "7: g f e d c b a"},
        {{.limit = 2}, "7: g f"},
        {{.limit = 2, .offset = 1}, "7: f e"},
        {{.limit = 3, .offset = 4}, "7: c b a"},
        {{.offset = 7}, "7:"},
        {{.status = "error", .limit = 2, .offset = 1}, "3: d a"},
        {{.with = {.workflowId = 2}}, "0:"},
        {{.keyword = "was done"}, "4: f e c b"},
        {{.keyword = "was done", .limit = 2, .offset = 2}, "4: c b"},
    };
    for (const auto& [filter, names] : cases) EXPECT_EQ(Names(filter), names);

    const auto errors = History(*databases_).GetRecentErrorExecutions("p", 0, 2);
    ASSERT_EQ(errors.size(), 2U);
    // The third error, "a", is cut off by the limit of 2.
    EXPECT_EQ(errors[0].name + errors[1].name, "gd");

    Counters counters(*databases_);
    const StoredCounts stored = RunCounts(*databases_, counters).CountStored("p");
    // Done are f, e, c and b. Today's are f and g, whatever their status.
    EXPECT_EQ(std::pair(stored.Of(Status::Done), stored.today), std::pair(4L, 2L));
    NodeFigures figures(*databases_, counters);
    EXPECT_EQ(figures.GetNodeTotals("p", 1).at("a").byStatus.at("error"), 3);
    EXPECT_EQ(figures.GetAppInstStatusInfo("p", 1, "a").finished, 4);
    // Averages the finished instances only: (200 + 60 + 40 + 0) / 4 = 75, where b has the cost 0.
    // With the three errors it would be 300 / 7.
    EXPECT_EQ(figures.GetNodeTotals("p", 1).at("a").Average(), 75);
    const AppInstCostInfo costs = figures.GetAppInstCostInfo("p", 1, "a");
    EXPECT_EQ(std::tuple(costs.min, costs.max, costs.avg), std::tuple(0, 200, 75));

    // With splitting off, new runs go to the base table, which is now listed first: h and b. The
    // weekly runs f, e and c must still follow.
    Open(false);
    AddToBase(0, "h");
    EXPECT_EQ(Names({.status = "done"}), "5: h b f e c");
}

TEST_P(WeeklyTablesTest, EachWeekHasItsOwnSummaries) {
    // The same blocks of ids in both weeks, with other contents.
    for (const int weeks_ago : {0, 1})
        for (std::int64_t block = 0; block < 4; ++block) {
            Execution row = Row("a", weeks_ago == 0 ? "done" : "error");
            // The first id of each block: 1, kBlockRows + 1 and so on. One run is enough to make a
            // block exist.
            row.id = block * kBlockRows + 1;
            Store(databases_->Main(), {.weeksAgo = weeks_ago, .row = row});
        }
    Summarise(databases_->Main());
    // Each week has four runs, but its summaries cover two of them. The counts below must still
    // reach 4, so they have to add the runs that aren't summarised.
    EXPECT_EQ(Number("select sum(done) from execution_summary" + WeekAgo(0).Suffix() + " where workflow_id=0"), 2);
    EXPECT_EQ(Number("select sum(error) from execution_summary" + WeekAgo(1).Suffix() + " where workflow_id=0"), 2);
    Counters counters(*databases_);
    const auto counts = [&] {
        const StoredCounts stored = RunCounts(*databases_, counters).CountStored("p");
        return std::pair(stored.Of(Status::Done), stored.Of(Status::Error));
    };
    EXPECT_EQ(counts(), std::pair(4L, 4L));
    // Last week's runs are from its Wednesday, which is 5 to 11 days ago, so they go and this
    // week's stay. Their summaries must no longer count either, or two errors would remain.
    Purge(*databases_).DeleteExecutionByDays("p", "1");
    EXPECT_EQ(counts(), std::pair(4L, 0L));
}

TEST_P(WeeklyTablesTest, RetentionCoversAllWeeksAndDropsEmptiedOldOnes) {
    AddToBase(9, "a");
    Add(6, "b");
    Add(5, "open", "doing");
    Add(5, "c");
    Store(databases_->Main(), {.weeksAgo = 4, .row = {.name = "foreign", .project = "q", .status = "done"}});
    Add(1, "d");
    Add(0, "e");

    Purge purge(*databases_);
    // Takes a from the base table and b and c from weekly ones. "open" is old enough but still
    // runs, "foreign" belongs to another project, and d is at most 11 days old.
    purge.DeleteExecutionByDays("p", "20");
    EXPECT_EQ(StoredNames(), "open foreign d e");
    purge.DeleteExecutionByDays("p", "0");
    DropEmptyWeeks(databases_->Main());
    EXPECT_EQ(StoredNames(), "open foreign");
    // The tables of six weeks ago were emptied and are dropped. Last week's are just as empty but
    // stay, as do this week's and the next. Weeks 5 and 4 still hold a run.
    EXPECT_EQ(databases_->Main().Read(ReadWeeks),
              (std::vector{WeekAgo(5), WeekAgo(4), WeekAgo(1), WeekAgo(0), WeekAgo(-1)}));
    // The pattern fits any table name that ends in that week, so no companion table may be left
    // either.
    EXPECT_EQ(
        Number("select count(*) from information_schema.tables where table_schema=database() and table_name like '%" +
               WeekAgo(6).Text() + "'"),
        0);
}

TEST_P(WeeklyTablesTest, DeletingAllIsDoneByTheProcessThatCleansUp) {
    for (const char* name : {"a", "b", "c"}) Add(3, name);
    AddToBase(9, "d");
    Add(0, "open", "doing");
    Add(0, "e");
    Purge cleaner(*databases_);
    const std::jthread cleaning([&](std::stop_token stop) { cleaner.Run(stop); });
    // Another Purge than the one that cleans, as in a process that merely asks. When the call
    // returns, the finished runs must be gone from the weekly tables and the base table.
    Purge(*databases_).DeleteAllExecution();
    EXPECT_EQ(StoredNames(), "open");
}

TEST_P(WeeklyTablesTest, LinksAndVersionsStayWhileAnyWeekNeedsThem) {
    const std::string parent = Add(4, "parent");
    Execution child = Row("child", "done");
    // Another workflow than the parent's, so workflow 1 has a single run, four weeks back.
    child.workflowId = 2;
    child.pUid = parent;
    const std::string child_uid = Store(databases_->Main(), {.weeksAgo = 1, .row = child});
    databases_->Main().Write([&](Connection& connection) {
        // The second link's parent is a uid for which no run was stored.
        for (SubExecution link : {SubExecution{.pUid = parent, .cUid = child_uid, .cStatus = "done"},
                                  SubExecution{.pUid = UidAt(WeeksAgo(8)), .cUid = "1", .cStatus = "done"}})
            connection.Insert(link);
        // Dates both links back to last week, so neither counts as new when loose ones are looked
        // for.
        connection.Execute("update sub_execution set create_at=?, update_at=?", WeeksAgo(1), WeeksAgo(1));
        // Workflow 1 is still used by the parent run, while workflow 3 has no runs.
        for (const std::int64_t workflow_id : {1, 3}) {
            workflows::WorkflowHistory version;
            version.workflowId = workflow_id;
            version.project = "p";
            version.md5 = std::to_string(workflow_id);
            connection.Insert(version);
        }
    });

    Purge purge(*databases_);
    purge.DeleteLooseLinks();
    for (int round = 0; round < 2; ++round) purge.DeleteUnusedVersions();
    // The ids are 1 and 2, so a sum of 1 proves that just the first link is left: both would give
    // 3. The next sum works likewise with the workflows 1 and 3.
    EXPECT_EQ(Number("select sum(id) from sub_execution"), 1);
    EXPECT_EQ(Number("select sum(workflow_id) from workflow_history"), 1);
    // Asked from either end, the graph must show the same edge, although the two runs are in
    // tables three weeks apart.
    for (const std::string& uid : {parent, child_uid}) {
        const auto graph = GetExecutionRelationGraph(*databases_, "p", uid);
        ASSERT_EQ(graph.edges.size(), 1U);
        EXPECT_EQ(std::tie(graph.edges[0].source, graph.edges[0].target, graph.edges[0].type),
                  std::tuple(parent, child_uid, "sub_workflow"));
    }
}

INSTANTIATE_TEST_SUITE_P(Partitions, WeeklyTablesTest, testing::Values(0, 4));

}  // namespace
}  // namespace runs
