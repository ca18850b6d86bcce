#include "runs/history/history.h"

#include <algorithm>

#include "runs/history/date_range.h"
#include "runs/history/gather.h"
#include "runs/history/search.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

constexpr std::int64_t kMaxCounted = 5000;

using ItemPage = accounts::Page<ExecutionItem>;

// Adds to the page those of the next matching rows that belong on it. `page.total` counts the rows before them.
void AddRows(ItemPage& page, const RunTables& tables, const ExecutionFilter& filter,
             const std::vector<std::int64_t>& ids) {
    const std::int64_t missing = accounts::PageLimit(filter.limit) - std::ssize(page.list);
    if (missing <= 0) return;
    for (const std::int64_t id : accounts::PageOf(ids, missing, accounts::PageOffset(filter.offset) - page.total).list)
        page.list.push_back(tables.Find<ExecutionItem>("where id=?", id).value());
}

void Browse(ItemPage& page, const RunTables& tables, const ExecutionFilter& filter) {
    const Selection selection(tables, filter);
    for (const auto& stretch : selection.Stretches()) {
        const bool is_full = std::ssize(page.list) >= accounts::PageLimit(filter.limit);
        if (!is_full && page.total + stretch.count > accounts::PageOffset(filter.offset))
            AddRows(page, tables, filter, selection.Rows(stretch));
        page.total += stretch.count;
    }
}

void Find(ItemPage& page, const RunTables& tables, const ExecutionFilter& filter) {
    const auto page_end = static_cast<std::size_t>(accounts::PageOffset(filter.offset)) +
                          static_cast<std::size_t>(accounts::PageLimit(filter.limit));
    const std::size_t wanted = std::max<std::size_t>(page_end, kMaxCounted);
    const auto found = static_cast<std::size_t>(page.total);
    if (found >= wanted) return;
    const std::vector<std::int64_t> ids = Search(tables, filter, wanted - found);
    AddRows(page, tables, filter, ids);
    page.total += std::ssize(ids);
}

std::int64_t CountSince(const RunTables& tables, const std::string& project, base::Time moment) {
    const std::int64_t first = LastRowBefore(tables, moment) + 1;
    std::int64_t count = 0;
    for (const Block& block : ReadBlocks(tables, project, 0)) {
        if (block.last < first) break;
        if (block.first >= first) {
            count += Sum(block.counts, kRunStatuses);
            continue;
        }
        WhereClause where = RunsOf(project, 0, kRunStatuses);
        where.Add("id between ? and ?", {first, block.last});
        count += Numbers(tables.Connection(), "select count(*) from " + tables.Executions(), where).front();
    }
    return count;
}

// Of the runs that are "done", in milliseconds.
struct DurationSum {
    void Add(const RunTables& tables, const std::string& project) {
        constexpr Status kDone[] = {Status::Done};
        for (const Block& block : ReadBlocks(tables, project, 0)) {
            count += Sum(block.counts, kDone);
            if (block.summary) {
                sum += block.summary->milliseconds;
                longest = std::max(longest, block.summary->longest);
                continue;
            }
            WhereClause where = RunsOf(project, 0, kDone);
            where.Add("id between ? and ?", {block.first, block.last});
            const auto rows = tables.Connection().Run(
                "select start_at, end_at from " + tables.Executions() + " " + where.sql, where.values);
            while (rows->Next()) {
                const std::int64_t took = Duration(rows->Text(0), rows->Text(1)).count();
                sum += took;
                longest = std::max(longest, took);
            }
        }
    }

    std::int64_t count = 0;
    std::int64_t sum = 0;
    std::int64_t longest = 0;
};

double Seconds(std::int64_t milliseconds) { return static_cast<double>(milliseconds) / 1000; }

}  // namespace

accounts::Page<ExecutionItem> History::GetExecutionList(ExecutionFilter filter) {
    std::erase_if(filter.keyword, [](char one) { return one == '"' || one == '\0'; });
    const auto add = filter.keyword.empty() ? Browse : Find;
    ItemPage page = Gather<ItemPage>(databases_, filter.project,
                                     [&](ItemPage& so_far, const RunTables& tables) { add(so_far, tables, filter); });
    if (!filter.keyword.empty()) page.total = std::min(page.total, kMaxCounted);
    return page;
}

std::int64_t History::GetTodayExecutionCount(const std::string& project) {
    const base::Time midnight = base::TimeFromText(DateDaysAgo(0) + " 00:00:00");
    return Gather<std::int64_t>(databases_, project, [&](std::int64_t& count, const RunTables& tables) {
        count += CountSince(tables, project, midnight);
    });
}

Durations History::GetAvgAndMaxDuration(const std::string& project) {
    const auto done = Gather<DurationSum>(databases_, project,
                                          [&](DurationSum& sum, const RunTables& tables) { sum.Add(tables, project); });
    if (done.count == 0) return {};
    return {.average = Seconds(done.sum) / static_cast<double>(done.count), .longest = Seconds(done.longest)};
}

std::vector<RecentErrorExecution> History::GetRecentErrorExecutions(const std::string& project, std::int64_t limit) {
    using Errors = std::vector<RecentErrorExecution>;
    return Gather<Errors>(databases_, project, [&](Errors& recent, const RunTables& tables) {
        for (const ExecutionItem& item :
             tables.Select<ExecutionItem>("where project=? and status=? order by id desc limit ?", project,
                                          Text(Status::Error), limit - std::ssize(recent)))
            recent.push_back({.workflowName = item.name,
                              .errorMsg = "execution error",
                              .execTime = base::SecondsText(item.createAt),
                              .duration = Seconds(Duration(item.startAt, item.endAt).count())});
    });
}

}  // namespace runs
