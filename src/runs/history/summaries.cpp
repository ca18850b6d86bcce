/*
 * Keeps sums of runs for blocks of neighbouring rows, so that lists needn't count each row again.
 * Summarise goes through the weeks, and SumUp writes the summaries of one block: one for each
 * project and one for each of its workflows. ReadBlocks joins them with a fresh count of the open
 * runs, and counts the rows itself where a summary is absent or no longer holds. What ties the two
 * sides together is `unsettled`: a summary holds only while this equals the number of runs that
 * are open now.
 */
#include "runs/history/summaries.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "runs/history/node_totals.h"
#include "runs/records/execution.h"
#include "runs/records/execution_rows.h"
#include "runs/records/where_clause.h"

namespace runs {
namespace {

using storage::Connection;

// If kBlockRows were 1000, row 2500 would lie in block 2, which goes from row 2000 to row 2999.
constexpr std::int64_t BlockOf(std::int64_t id) { return id / kBlockRows; }
constexpr std::int64_t FirstOf(std::int64_t block) { return block * kBlockRows; }
constexpr std::int64_t LastOf(std::int64_t block) { return FirstOf(block + 1) - 1; }

// Blocks are summed up in their order, and each one that has rows gets a summary.
std::int64_t FirstWithoutSummary(const RunTables& tables) {
    // With no summaries yet this is -1 + 1, so the work begins at block 0.
    return tables.Connection().Value<std::int64_t>("select max(block) from " + tables.Summaries()).value_or(-1) + 1;
}

// The first one from here on that has rows.
std::optional<std::int64_t> NextBlock(const RunTables& tables, std::int64_t block) {
    const auto id = tables.Connection().Value<std::int64_t>(
        "select min(id) from " + tables.Executions() + " where id>=?", FirstOf(block));
    return id ? std::optional(BlockOf(*id)) : std::nullopt;
}

// By block.
std::map<std::int64_t, StatusCounts> CountOpenRuns(const RunTables& tables, const std::string& project,
                                                   std::int64_t workflow_id) {
    const WhereClause where = RunsOf(project, workflow_id, kOpenStatuses);
    std::map<std::int64_t, StatusCounts> counts;
    // `id-id%n` is the first row of the block and stays a whole number, whereas `id/n` would give
    // a decimal on MySQL. BlockOf turns it into the block's number below.
    const auto rows = tables.Connection().Run(fmt::format("select id-id%{}, status, count(*) from {} {} group by 1, 2",
                                                          kBlockRows, tables.Executions(), where.sql),
                                              where.values);
    while (rows->Next()) counts[BlockOf(rows->Integer(0))][ToStatus(rows->Text(1))] = rows->Integer(2);
    return counts;
}

// Open runs that end make the two differ: with 3 unsettled runs, one of which has ended since,
// only 2 are open, and the summary is out of date.
bool Holds(const ExecutionSummary& summary, const StatusCounts& open) {
    return summary.unsettled == Sum(open, kOpenStatuses);
}

// The block gets no `summary`, which tells Selection::Count that it must look at rows for any
// period.
Block CountBlock(const RunTables& tables, const std::string& project, std::int64_t workflow_id, std::int64_t number) {
    Block block{.first = FirstOf(number), .last = LastOf(number)};
    WhereClause where = RunsOf(project, workflow_id, kRunStatuses);
    where.Add("id between ? and ?", {block.first, block.last});
    const auto rows = tables.Connection().Run(
        "select status, count(*) from " + tables.Executions() + " " + where.sql + " group by status", where.values);
    while (rows->Next()) block.counts[ToStatus(rows->Text(0))] = rows->Integer(1);
    return block;
}

void Add(ExecutionSummary& summary, Status status, const std::string& start, const std::string& end,
         std::int64_t milliseconds) {
    if (!IsFinal(status)) {
        ++summary.unsettled;
        return;
    }
    // This must come before the counters go up, since it knows the first ended run by their being
    // 0. An empty `firstStart` sorts before every time, so the comparison alone would never
    // replace it.
    if (summary.done + summary.error + summary.stop == 0 || start < summary.firstStart) summary.firstStart = start;
    if (start > summary.lastStart) summary.lastStart = start;
    if (end > summary.lastEnd) summary.lastEnd = end;
    ++(status == Status::Done ? summary.done : status == Status::Error ? summary.error : summary.stop);
    // Only runs that are done add to the durations; those that failed or were stopped are merely
    // counted.
    if (status != Status::Done) return;
    summary.milliseconds += milliseconds;
    summary.longest = std::max(summary.longest, milliseconds);
}

// The rows are read outside the write, since they may be long. False when some came or went in between.
bool SumUp(storage::Database& database, Week week, std::int64_t block) {
    std::map<std::pair<std::string, std::int64_t>, ExecutionSummary> summaries;
    std::map<std::pair<std::string, std::int64_t>, TotalsByNode> nodes;
    const std::int64_t count = database.Read([&](Connection& connection) {
        // If the callback runs again, the sums must start afresh, or each row would count twice.
        summaries.clear();
        const RunTables tables(connection, week);
        WhereClause range;
        range.Add("id between ? and ?", {FirstOf(block), LastOf(block)});
        WhereClause ended = range;
        ended.Add("status " + In(kFinalStatuses.size()), {});
        // The values follow the order of the placeholders: the two ends of the range first, then
        // the statuses.
        for (const Status status : kFinalStatuses) ended.values.emplace_back(Text(status));
        nodes = ReadNodeTotals(tables, ended);
        const auto rows = connection.Run(
            "select project, workflow_id, status, start_at, end_at from " + tables.Executions() + " " + range.sql,
            range.values);
        std::int64_t read = 0;
        for (; rows->Next(); ++read) {
            const Status status = ToStatus(rows->Text(2));
            const std::string start = rows->Text(3);
            const std::string end = rows->Text(4);
            const std::int64_t milliseconds = Duration(rows->Time(3), rows->Time(4)).count();
            // Workflow 0 stands for the whole project. A run with a workflow is added twice, here
            // and to its workflow's own summary; one without counts here alone.
            Add(summaries[{rows->Text(0), 0}], status, start, end, milliseconds);
            if (rows->Integer(1) > 0)
                Add(summaries[{rows->Text(0), rows->Integer(1)}], status, start, end, milliseconds);
        }
        return read;
    });
    return database.Write([&](Connection& connection) {
        const RunTables tables(connection, week);
        // Comparing the number of rows doesn't show a run that ended in between. It was read as
        // unsettled, though, so Holds fails for the new summary and the block is counted afresh.
        if (connection.Value<std::int64_t>("select count(*) from " + tables.Executions() + " where id between ? and ?",
                                           FirstOf(block), LastOf(block)) != count)
            return false;
        // The old summaries go in the same write as the new ones come, so a renewed block doesn't
        // have both.
        connection.Execute("delete from " + tables.Summaries() + " where block=?", block);
        for (auto [key, summary] : summaries) {
            std::tie(summary.project, summary.workflowId) = key;
            summary.block = block;
            // Totals by node are kept for workflows only; the project's own summary gets an empty
            // set.
            summary.nodes = json::Text(json::ToValue(key.second > 0 ? nodes[key] : TotalsByNode()));
            tables.Insert(summary);
        }
        return true;
    });
}

// The newest two are left alone: there runs still begin and end.
std::optional<std::int64_t> NextFullBlock(const RunTables& tables) {
    const auto block = NextBlock(tables, FirstWithoutSummary(tables));
    // If the last row lies in block 9, block 7 may be summed up, as 8 < 9, but block 8 may not.
    return block && *block + 1 < BlockOf(LastRow(tables)) ? block : std::nullopt;
}

std::set<std::int64_t> ChangedBlocks(const RunTables& tables) {
    std::set<std::int64_t> changed;
    std::map<std::string, std::map<std::int64_t, StatusCounts>> open;  // by project
    // The project's summary is enough to look at, since it counts the runs of all its workflows.
    // One without unsettled runs can be skipped, because InvalidateSummaries raises the number
    // above 0.
    for (const auto& summary : tables.Select<ExecutionSummary>("where workflow_id=0 and unsettled>0")) {
        const auto [project, is_new] = open.try_emplace(summary.project);
        // The open runs are counted once for each project, not once for each of its summaries.
        if (is_new) project->second = CountOpenRuns(tables, summary.project, 0);
        if (!Holds(summary, project->second[summary.block])) changed.insert(summary.block);
    }
    return changed;
}

// Those that an old version wrote.
std::set<std::int64_t> OldBlocks(const RunTables& tables) {
    const auto blocks = tables.Connection().List<std::int64_t>("select distinct block from " + tables.Summaries() +
                                                               " where workflow_id=0 and (nodes='' or last_end='')");
    return {blocks.begin(), blocks.end()};
}

// A missing table ends the work on this week quietly, wherever it is noticed, but for the base
// week it is an error.
void SummariseWeek(storage::Database& database, Week week, const std::stop_token& stop, Stale stale) try {
    const auto read = [&](auto look) {
        return database.Read([&](Connection& connection) { return look(RunTables(connection, week)); });
    };
    while (!stop.stop_requested()) {
        const auto block = read(NextFullBlock);
        // When SumUp fails because rows came or went, the block still has no summary, so the next
        // call begins with it again.
        if (!block || !SumUp(database, week, *block)) break;
    }
    const auto renew = [&](const std::set<std::int64_t>& blocks) {
        for (const std::int64_t block : blocks)
            if (!stop.stop_requested()) SumUp(database, week, block);
    };
    if (stale != Stale::Leave) renew(read(ChangedBlocks));
    // The old blocks are read only after the changed ones were renewed, so those just rewritten
    // with both fields filled don't come up again.
    if (stale == Stale::RenewOld) renew(read(OldBlocks));
} catch (const storage::NoSuchTable&) {
    if (week.IsBase()) throw;
}

}  // namespace

std::int64_t Sum(const StatusCounts& counts, std::span<const Status> statuses) {
    std::int64_t sum = 0;
    for (const Status status : statuses)
        if (const auto count = counts.find(status); count != counts.end()) sum += count->second;
    return sum;
}

std::vector<Block> ReadBlocks(const RunTables& tables, const std::string& project, std::int64_t workflow_id) {
    std::vector<Block> blocks;
    auto open = CountOpenRuns(tables, project, workflow_id);
    // The summaries of a whole project are stored under workflow 0.
    for (ExecutionSummary& summary : tables.Select<ExecutionSummary>("where project=? and workflow_id=? order by block",
                                                                     project, std::max<std::int64_t>(workflow_id, 0))) {
        StatusCounts& counts = open[summary.block];
        if (!Holds(summary, counts)) {
            blocks.push_back(CountBlock(tables, project, workflow_id, summary.block));
            continue;
        }
        // `counts` has only open statuses so far, so the three final ones can't clash with them.
        counts.insert({{Status::Done, summary.done}, {Status::Error, summary.error}, {Status::Stop, summary.stop}});
        // Braces evaluate from left to right, so `summary.block` is read before the summary is
        // moved away.
        blocks.push_back({FirstOf(summary.block), LastOf(summary.block), std::move(counts), std::move(summary)});
    }
    // These blocks are found by the rows of any project, so some may have none of the wanted runs;
    // they are dropped below.
    for (auto block = NextBlock(tables, FirstWithoutSummary(tables)); block; block = NextBlock(tables, *block + 1))
        blocks.push_back(CountBlock(tables, project, workflow_id, *block));
    std::erase_if(blocks, [](const Block& block) { return block.counts.empty(); });
    // Up to here the blocks are in rising order, the summarized ones first and the later ones
    // after them.
    std::ranges::reverse(blocks);
    return blocks;
}

std::chrono::milliseconds Duration(base::Time start, base::Time end) {
    // A run that hasn't begun or ended has a duration of 0.
    if (start == base::Time{} || end == base::Time{}) return {};
    // The end seems to come first when the clock has been set back meanwhile, as each autumn.
    return std::max(end - start, std::chrono::milliseconds(0));
}

// Makes the summaries of these rows' blocks fail Holds, for changes that the number of open runs
// doesn't show, such as the loss of an ended run. With 2 unsettled and 2 open, the summary then
// says 3, and ReadBlocks counts the rows until SumUp has renewed it. Several ids in one block
// raise it only once.
void InvalidateSummaries(const RunTables& tables, const std::string& project, const std::vector<std::int64_t>& ids) {
    std::set<std::int64_t> blocks;
    for (const std::int64_t id : ids) blocks.insert(BlockOf(id));
    for (const std::int64_t block : blocks)
        tables.Connection().Execute(
            "update " + tables.Summaries() + " set unsettled=unsettled+1 where block=? and project=?", block, project);
}

void Summarise(storage::Database& database, const std::stop_token& stop, Stale stale) {
    for (const Week week : ListedWeeks(database.GetSplitting())) SummariseWeek(database, week, stop, stale);
}

}  // namespace runs
