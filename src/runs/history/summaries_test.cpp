/*
 * Compares lists, totals and node figures with a plain model of the same runs. Each change is made
 * in the database and in model_ alike; the Check methods then work out the expected answer from
 * model_ and compare it with what History, RunCounts and NodeFigures return. The first test does
 * so before and after Summarise, after late changes of status and after a purge, so that readers
 * meet missing, valid and outdated summaries. The second searches 5600 runs for keywords.
 */
#include "runs/history/summaries.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>
#include <ranges>

#include "accounts/schema.h"
#include "accounts/test_accounts.h"
#include "runs/history/counters.h"
#include "runs/history/date_range.h"
#include "runs/history/history.h"
#include "runs/history/node_figures.h"
#include "runs/history/purge.h"
#include "runs/history/run_counts.h"
#include "runs/history/search_index.h"
#include "runs/records/app_inst.h"
#include "runs/schema.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// Runs scattered over many blocks, in the database and in a plain list that tells what must be found.
class SummariesTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    // A skip leaves home_ and databases_ empty. GoogleTest then doesn't run the test body, so the
    // other methods may dereference them unchecked.
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        databases_.emplace(home_->Open());
        for (const auto& tables : {accounts::Tables(), Tables()}) databases_->Main().Prepare(tables);
    }

    // Gives 0 to end - 1. `end` must be above 0, as it is the divisor.
    int Below(int end) { return static_cast<int>(random_() % static_cast<unsigned>(end)); }

    // They keep their numbers and their times of creation.
    void Store(std::vector<Execution> runs) {
        std::vector<std::int64_t> ids;
        databases_->Main().Write([&](storage::Connection& connection) {
            // Should the lambda run a second time, the numbers of the first pass must not stay in
            // the list.
            ids.clear();
            // A copy, so that the uid set here doesn't get into model_; the other methods derive
            // it from the id.
            for (Execution row : runs) {
                const base::Time created = row.createAt;
                row.uid = std::to_string(row.id);
                ids.push_back(connection.Insert(row));
                // Replaces whatever time Insert has stored. Runs without a time, as in the test of
                // words, stay as inserted.
                if (created != base::Time{}) connection.Update<Execution>("create_at=? where id=?", created, row.id);
                for (const char* node : {"a", "b"}) {
                    // Both nodes get the run's status and, as cost, its id, so CheckNodes can work
                    // out their totals from model_ alone.
                    AppInst instance{.executionUid = row.uid, .nodeId = node, .status = row.status, .cost = row.id};
                    connection.Insert(instance);
                }
            }
        });
        // Comes after the transaction, since the search entries are read back from the stored
        // rows.
        InsertExecutionFTS(databases_->Main(), ReadSearchEntries(databases_->Main(), ids));
        // Expected walks model_ backwards to get the newest first, so runs have to be stored with
        // ascending ids.
        model_.insert(model_.end(), runs.begin(), runs.end());
    }

    // Over the last ten days. Some have waited days for their turn.
    void StoreScattered() {
        constexpr int kCount = 300;
        const char* statuses[] = {"done", "done", "done", "done", "done", "error", "stop", "doing", "todo"};
        std::vector<Execution> runs;
        // From id 4000, a step to the end of the block adds 2048 - 1952 - 1 = 95 and gives 4095;
        // the next step adds 1 and gives 4096, the first id of the next block.
        for (std::int64_t number = 0, id = 0; number < kCount; ++number) {
            // Also the first and the last row of a block, and blocks without any.
            id += number % 40 == 39 ? kBlockRows - id % kBlockRows - 1 : number % 40 == 0 ? 1 : 1 + Below(200);
            // 3 * 2048 = 6144 ids on top of the normal step leave at least two whole blocks empty.
            if (number == 150) id += 3 * kBlockRows;
            Execution run{.id = id,
                          .workflowId = Below(3),
                          .mode = id % 3 ? "trigger" : "test",
                          .project = Below(5) ? "p" : "q",
                          .status = statuses[Below(number / 50 % 2 ? 7 : 9)],
                          .createAt = base::Now() - (kCount - 1 - number) * 47min};
            if (run.status != "todo") Begin(run, run.createAt + (Below(30) ? 0h : 50h));
            runs.push_back(run);
        }
        Store(std::move(runs));
    }

    // The status decides whether there is an end, so it has to be set before the call. The end is
    // less than nine seconds after the start.
    void Begin(Execution& run, base::Time start) {
        run.startAt = base::TimeText(start);
        if (IsFinal(ToStatus(run.status))) run.endAt = base::TimeText(start + std::chrono::milliseconds(Below(9000)));
    }

    // Changes about half of the open runs, also in blocks that have been summed up already. About
    // two in three of these become done, the others pause.
    void MoveSomeOpenRunsOn() {
        for (Execution& run : model_) {
            if (IsFinal(ToStatus(run.status)) || Below(2)) continue;
            run.status = Below(3) ? "done" : "pause";
            // The start is 30 hours ago whatever the id, so an old row can turn up in a recent
            // period.
            Begin(run, base::Now() - 30h);
            databases_->Main().Write([&](storage::Connection& connection) {
                connection.Update<Execution>("status=?, start_at=?, end_at=? where id=?", run.status, run.startAt,
                                             run.endAt, run.id);
                connection.Update<AppInst>("status=? where execution_uid=?", run.status, std::to_string(run.id));
            });
        }
    }

    // Newest first.
    std::vector<std::string> Expected(const ExecutionFilter& filter) {
        // Times are compared as texts. An empty start is below any date, so a run that hasn't
        // started fails a given `from` but passes when only `to` is set.
        std::vector<std::string> uids;
        for (const Execution& run : std::views::reverse(model_))
            if (run.project == filter.project && (filter.status.empty() || run.status == filter.status) &&
                (filter.with.workflowId == 0 || run.workflowId == filter.with.workflowId) &&
                (filter.with.mode.empty() || run.mode == filter.with.mode) && run.startAt >= filter.period.from &&
                (filter.period.to.empty() || run.startAt <= filter.period.to) &&
                (filter.ended.IsEndless() || (!run.endAt.empty() && filter.ended.Has(run.endAt))) &&
                run.searchText.find(filter.keyword) != std::string::npos)
                uids.push_back(std::to_string(run.id));
        return uids;
    }

    void CheckList(const ExecutionFilter& filter) {
        SCOPED_TRACE(fmt::format("\"{}\", {}, workflow {}, mode {}, {} to {}, from {}", filter.keyword, filter.status,
                                 filter.with.workflowId, filter.with.mode, filter.period.from, filter.period.to,
                                 filter.offset));
        const auto expected = accounts::PageOf(Expected(filter), filter.limit, filter.offset);
        const auto page = History(*databases_).GetExecutionList(filter);
        std::vector<std::string> uids;
        for (const ListedExecution& run : page.list) uids.push_back(run.uid);
        EXPECT_EQ(uids, expected.list);
        // With a keyword the total stops at 5000, while the page itself is still expected in full.
        EXPECT_EQ(page.total, filter.keyword.empty() ? expected.total : std::min<std::int64_t>(expected.total, 5000));
    }

    void CheckFigures() {
        StoredCounts expected;
        for (const Execution& run : model_) {
            if (run.project != "p") continue;
            ++expected.byStatus[ToStatus(run.status)];
            // Counts runs of whatever status by their creation, so it has to come before the line
            // that leaves only done runs for the durations.
            expected.today += base::TimeText(run.createAt) >= DateDaysAgo(0);
            if (run.status != "done") continue;
            const std::int64_t took = (base::TimeFromText(run.endAt) - base::TimeFromText(run.startAt)).count();
            expected.milliseconds += took;
            expected.longest = std::max(expected.longest, took);
        }
        Counters counters(*databases_);
        const StoredCounts stored = RunCounts(*databases_, counters).CountStored("p");
        for (const Status status : kRunStatuses) EXPECT_EQ(stored.Of(status), expected.Of(status)) << Text(status);
        EXPECT_EQ(stored.Total(), expected.Total());
        EXPECT_EQ(stored.today, expected.today);
        EXPECT_EQ(stored.milliseconds, expected.milliseconds);
        EXPECT_EQ(stored.longest, expected.longest);
    }

    void CheckNodes() {
        NodeTotals expected;
        for (const Execution& run : model_)
            if (run.project == "p" && run.workflowId == 2) {
                const bool counts = run.status == "done";
                // The cost of a node is the id of its run, which is why the id is given three
                // times.
                expected.Add({{{run.status, 1}}, counts, run.id, run.id, run.id});
            }
        Counters counters(*databases_);
        TotalsByNode totals = NodeFigures(*databases_, counters).GetNodeTotals("p", 2);
        EXPECT_EQ(totals.size(), 2U);
        EXPECT_EQ(json::Text(json::ToValue(totals["b"])), json::Text(json::ToValue(expected)));
    }

    // Goes through 4 periods, 3 statuses, 2 workflows and 2 modes: 48 lists of p. The page, and
    // whether the period also applies to the end, are drawn at random.
    void CheckAll(std::string_view moment) {
        SCOPED_TRACE(moment);
        CheckFigures();
        CheckNodes();
        const accounts::Period periods[] = {
            {}, {.from = DateDaysAgo(2)}, {.to = DateDaysAgo(6)}, {DateDaysAgo(8), DateDaysAgo(1)}};
        for (const accounts::Period& period : periods)
            for (const char* status : {"", "done", "pause"})
                for (const std::int64_t workflow : {0, 2})
                    for (const char* mode : {"", "test"})
                        CheckList({"p",
                                   status,
                                   {.workflowId = workflow, .mode = mode},
                                   period,
                                   Below(2) == 0 ? period : accounts::Period(),
                                   "",
                                   1 + Below(150),
                                   Below(2) * Below(60)});
        // The sum of limit and offset doesn't fit into 64 bits here. The first list must still
        // hold all but the newest run, the second none.
        CheckList({.project = "q", .limit = INT64_MAX, .offset = 1});
        CheckList({.project = "q", .limit = INT64_MAX, .offset = INT64_MAX});
    }

    // Outdated summaries count as missing, because ReadBlocks hands out only valid ones.
    std::int64_t CountBlocksWithoutSummary() {
        return std::ranges::count_if(databases_->Main().Read([](storage::Connection& connection) {
            return ReadBlocks(RunTables(connection, Week()), "p", 0);
        }),
                                     [](const Block& block) { return !block.summary; });
    }

    // Declared before databases_ and so destroyed after it: the database outlives what has it
    // open.
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    std::vector<Execution> model_;
    // The fixed seed makes each run of a test draw the same numbers.
    std::mt19937 random_{7};
};
ON_EACH_DATABASE(SummariesTest);

TEST_P(SummariesTest, ListsAndFiguresAreExactAtEveryMoment) {
    const auto summarise = [&] {
        // Without blocks to sum up, the check after Summarise would prove nothing.
        EXPECT_GT(CountBlocksWithoutSummary(), 2);
        Summarise(databases_->Main());
        EXPECT_LE(CountBlocksWithoutSummary(), 2) << "all but the newest";
        CheckAll("summed up");
    };
    StoreScattered();
    CheckAll("without summaries");
    summarise();

    MoveSomeOpenRunsOn();
    CheckAll("after runs have ended late");
    summarise();

    Purge(*databases_).DeleteExecutionByDays("p", "5");
    // The same rule for the model: finished runs of p go when they ended over five days ago, open
    // ones stay however old they are.
    std::erase_if(model_, [](const Execution& run) {
        return run.project == "p" && IsFinal(ToStatus(run.status)) && run.endAt < base::TimeText(base::Now() - 5 * 24h);
    });
    CheckAll("after cleaning");
    MoveSomeOpenRunsOn();
    CheckAll("after both");
    summarise();

    // Only the nodes column is overwritten. The node totals have to be right both with the
    // summaries in this state and after Summarise has renewed them.
    databases_->Main().Write([](storage::Connection& connection) {
        connection.Execute("update execution_summary set nodes=? where id>?", "", 0);
    });
    CheckNodes();
    Summarise(databases_->Main());
    const auto old = databases_->Main().Read([](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select count(*) from execution_summary where nodes=?", "");
    });
    EXPECT_EQ(old, 0) << "summaries of an older version are renewed";
    CheckNodes();
}

TEST_P(SummariesTest, WordsAreFoundHoweverCommonTheyAre) {
    // Every 100th run belongs to q, every 7th has status error, and odd ids have workflow 2. Run 9
    // reads "run order seldom formerly"; from 2500 on the last word is missing.
    std::vector<Execution> runs;
    for (std::int64_t id = 1; id <= 5600; ++id)
        runs.push_back({.id = id,
                        .workflowId = 1 + id % 2,
                        .project = id % 100 ? "p" : "q",
                        .status = id % 7 ? "done" : "error",
                        .startAt = id < 3000 ? "2025-03-09 10:00:00.000" : "2025-03-10 10:00:00.000",
                        .searchText = fmt::format("run {} {} {}", id % 50 == 1 ? "orders" : "order",
                                                  id % 9 ? "" : "seldom", id < 2500 ? "formerly" : "")});
    Store(std::move(runs));
    Summarise(databases_->Main());
    // "se" is just the start of a word, and "seldom f" reaches from one word into the next: it
    // fits the multiples of 9 below 2500.
    for (const char* keyword : {"order", "orders", "se", "formerly", "seldom f", "run orders"}) {
        CheckList({.project = "p", .keyword = keyword, .limit = 100});
        CheckList({.project = "p", .keyword = keyword, .limit = 400, .offset = 100});
        CheckList({.project = "p", .status = "done", .with = {.workflowId = 2}, .keyword = keyword, .offset = 200});
        // A bare date sorts before any time on that day, so `to` leaves out the runs from 3000 on,
        // and `from` in the next list takes just those.
        CheckList({.project = "p", .period = {.to = "2025-03-10"}, .keyword = keyword});
        CheckList({.project = "p", .period = {.from = "2025-03-10"}, .keyword = keyword});
    }
    // 5600 runs less the 56 of q leave 5544 matches. The total says 5000, yet there are still runs
    // to list from offset 5200.
    CheckList({.project = "p", .keyword = "order", .offset = 5200});
}

}  // namespace
}  // namespace runs
