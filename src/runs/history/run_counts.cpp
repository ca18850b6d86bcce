/*
 * Counts runs from two sources. CountStored goes through the stored rows block by block and uses a
 * block's summary where there is one. The other counts come from the daily tables through
 * Counters::Read: its first callback reads what is written, its second adds what the counters
 * still hold in memory. Both callbacks have to select by the same project, workflow and days, or
 * the sums would mix different runs.
 */
#include "runs/history/run_counts.h"

#include <algorithm>

#include "runs/history/counters.h"
#include "runs/history/date_range.h"
#include "runs/history/gather.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

// Both ends belong to the range.
WhereClause RowsBetween(const std::string& project, std::int64_t workflow_id, std::int64_t first, std::int64_t last,
                        std::span<const Status> statuses) {
    WhereClause where = RunsOf(project, workflow_id, statuses);
    where.Add("id between ? and ?", {first, last});
    return where;
}

// How many of the block's runs have this row or a later one.
std::int64_t CountFrom(const RunTables& tables, const std::string& project, std::int64_t workflow_id,
                       const Block& block, std::int64_t row) {
    // For a block of the rows 101 to 200, row 201 gives 0, row 101 gives the whole block from its
    // known counts, and row 150 has the rows 150 to 200 counted. So a query is needed just for a
    // block that the row divides.
    if (block.last < row) return 0;
    if (block.first >= row) return Sum(block.counts, kRunStatuses);
    return Numbers(tables.Connection(), "select count(*) from " + tables.Executions(),
                   RowsBetween(project, workflow_id, row, block.last, kRunStatuses))
        .front();
}

void AddDurations(StoredCounts& counts, const RunTables& tables, const std::string& project, std::int64_t workflow_id,
                  const Block& block) {
    const auto add = [&](std::int64_t milliseconds, std::int64_t longest) {
        counts.milliseconds += milliseconds;
        counts.longest = std::max(counts.longest, longest);
    };
    // A summary has the sum and the maximum ready. Without one, the times of the block's "done"
    // runs are read and added one by one.
    if (block.summary) return add(block.summary->milliseconds, block.summary->longest);
    constexpr Status kDone[] = {Status::Done};
    const WhereClause where = RowsBetween(project, workflow_id, block.first, block.last, kDone);
    const auto rows =
        tables.Connection().Run("select start_at, end_at from " + tables.Executions() + " " + where.sql, where.values);
    while (rows->Next()) {
        const std::int64_t took = Duration(rows->Time(0), rows->Time(1)).count();
        // A single run is both its own sum and its own longest.
        add(took, took);
    }
}

}  // namespace

double StoredCounts::SuccessRate() const {
    // Runs with another status, such as stopped ones, don't lower the rate.
    const std::int64_t ended = Of(Status::Done) + Of(Status::Error);
    // The integer division does the cutting: 6 of 13 gives 6000 / 13 = 461, and so 46.1. Without
    // ended runs the rate is 0.
    const std::int64_t in_a_thousand = ended == 0 ? 0 : Of(Status::Done) * 1000 / ended;
    return static_cast<double>(in_a_thousand) / 10;
}

std::int64_t StoredCounts::AverageTime() const {
    const std::int64_t done = Of(Status::Done);
    return done == 0 ? 0 : milliseconds / done;
}

StoredCounts RunCounts::CountStored(const std::string& project, std::int64_t workflow_id) {
    const base::Time midnight = base::TimeFromText(DateDaysAgo(0) + " 00:00:00");
    return Gather<StoredCounts>(databases_, project, [&](StoredCounts& counts, const RunTables& tables) {
        // Turns midnight into a row number, so that blocks can be compared with it without reading
        // times.
        const std::int64_t first_today = LastRowBefore(tables, midnight) + 1;
        for (const Block& block : ReadBlocks(tables, project, workflow_id)) {
            // Adds to the counts it is handed and doesn't assign, as there are several blocks.
            for (const auto& [status, count] : block.counts) counts.byStatus[status] += count;
            counts.today += CountFrom(tables, project, workflow_id, block, first_today);
            AddDurations(counts, tables, project, workflow_id, block);
        }
    });
}

EndedCounts RunCounts::CountEnded(const std::string& project, std::int64_t workflow_id,
                                  const std::vector<std::string>& dates) {
    EndedCounts ended;
    // An empty list has no front or back to take the period from.
    if (dates.empty()) return ended;
    // One query covers the span from the first date to the last, which is why the dates must be in
    // order.
    auto by_date = CountByDate(project, workflow_id, {dates.front(), dates.back()});
    for (const std::string& date : dates) {
        // The lookup creates a zero for a day or status without runs, so both lists stay as long
        // as `dates` and match it by position.
        ended.done.push_back(by_date[date][Status::Done]);
        ended.error.push_back(by_date[date][Status::Error]);
    }
    return ended;
}

StatusCounts RunCounts::CountEverEnded(const std::string& project, std::int64_t workflow_id) {
    StatusCounts ever;
    // With an endless period no condition on the date is set. The days are then added up by
    // status.
    for (const auto& [date, counts] : CountByDate(project, workflow_id, {}))
        for (const auto& [status, count] : counts) ever[status] += count;
    return ever;
}

std::map<std::string, StatusCounts> RunCounts::CountByDate(const std::string& project, std::int64_t workflow_id,
                                                           const accounts::Period& days) {
    WhereClause where;
    where.Add("project=?", {project});
    // 0 stands for all workflows, here and in the second callback below.
    if (workflow_id != 0) where.Add("workflow_id=?", {workflow_id});
    if (!days.IsEndless()) where.Add("`date` between ? and ?", {days.from, days.to});
    return counters_.Read(
        [&](storage::Connection& connection) {
            std::map<std::string, StatusCounts> counts;
            const auto rows = connection.Run(
                "select `date`, status, sum(`count`) from daily_exec_count " + where.sql + " group by `date`, status",
                where.values);
            while (rows->Next()) counts[rows->Text(0)][ToStatus(rows->Text(1))] += rows->Integer(2);
            return counts;
        },
        [&](std::map<std::string, StatusCounts>& counts, const Counters::Counts& unwritten) {
            // Repeats the conditions of the query in memory. These counts aren't in the table yet,
            // so they are added to what was read.
            for (const auto& [key, count] : unwritten.runs)
                if (count.project == project && (workflow_id == 0 || key.workflowId == workflow_id) &&
                    days.Has(key.date))
                    counts[key.date][key.status] += count.count;
        });
}

CallerCounts RunCounts::CountCallers(const std::string& project, std::int64_t workflow_id,
                                     const std::vector<std::string>& dates) {
    if (dates.empty()) return {};
    const accounts::Period days{dates.front(), dates.back()};
    // The workflow is compared as given in both callbacks: 0 doesn't mean all of them here.
    return counters_.Read(
        [&](storage::Connection& connection) {
            CallerCounts callers;
            for (const auto& row :
                 connection.Select<DailyCountryCount>("where project=? and workflow_id=? and `date`>=? and `date`<=?",
                                                      project, workflow_id, days.from, days.to)) {
                // Several days of one country add up to one number.
                callers.byCountry[row.country] += row.count;
                callers.updateAt = std::max(callers.updateAt, row.updateAt);
            }
            return callers;
        },
        [&](CallerCounts& callers, const Counters::Counts& unwritten) {
            for (const auto& [key, count] : unwritten.countries)
                if (count.project == project && key.workflowId == workflow_id && days.Has(key.date))
                    callers.byCountry[key.place] += count.count;
        });
}

}  // namespace runs
