#include "runs/history/history.h"

#include <algorithm>

#include "runs/history/date_range.h"
#include "runs/history/search.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

using storage::Connection;

constexpr std::int64_t kMaxCounted = 5000;

// The numbers of the page's rows.
using RowPage = accounts::Page<std::int64_t>;

RowPage Browse(Connection& connection, const ExecutionFilter& filter) {
    const Selection selection(connection, filter);
    const std::int64_t offset = accounts::PageOffset(filter.offset);
    RowPage page;
    for (const auto& stretch : selection.Stretches()) {
        const std::int64_t missing = accounts::PageLimit(filter.limit) - std::ssize(page.list);
        if (missing > 0 && page.total + stretch.count > offset)
            for (const std::int64_t id : accounts::PageOf(selection.Rows(stretch), missing, offset - page.total).list)
                page.list.push_back(id);
        page.total += stretch.count;
    }
    return page;
}

RowPage Find(Connection& connection, const ExecutionFilter& filter) {
    const auto page_end = static_cast<std::size_t>(accounts::PageOffset(filter.offset)) +
                          static_cast<std::size_t>(accounts::PageLimit(filter.limit));
    RowPage page = accounts::PageOf(Search(connection, filter, std::max<std::size_t>(page_end, kMaxCounted)),
                                    filter.limit, filter.offset);
    page.total = std::min(page.total, kMaxCounted);
    return page;
}

accounts::Page<ExecutionItem> Items(Connection& connection, const RowPage& rows) {
    accounts::Page<ExecutionItem> page{.total = rows.total};
    for (const std::int64_t id : rows.list)
        page.list.push_back(connection.Find<ExecutionItem>("where id=?", id).value());
    return page;
}

double Seconds(std::int64_t milliseconds) { return static_cast<double>(milliseconds) / 1000; }

}  // namespace

accounts::Page<ExecutionItem> History::GetExecutionList(ExecutionFilter filter) {
    std::erase_if(filter.keyword, [](char one) { return one == '"' || one == '\0'; });
    return databases_.OfProject(filter.project).Read([&](Connection& connection) {
        return Items(connection, filter.keyword.empty() ? Browse(connection, filter) : Find(connection, filter));
    });
}

std::int64_t History::GetTodayExecutionCount(const std::string& project) {
    return databases_.OfProject(project).Read([&](Connection& connection) {
        const std::int64_t first = LastRowBefore(connection, base::TimeFromText(DateDaysAgo(0) + " 00:00:00")) + 1;
        std::int64_t count = 0;
        for (const Block& block : ReadBlocks(connection, project, 0)) {
            if (block.last < first) break;
            if (block.first >= first) {
                count += Sum(block.counts, kRunStatuses);
                continue;
            }
            WhereClause where = RunsOf(project, 0, kRunStatuses);
            where.Add("id between ? and ?", {first, block.last});
            count += Numbers(connection, "select count(*) from execution", where).front();
        }
        return count;
    });
}

Durations History::GetAvgAndMaxDuration(const std::string& project) {
    return databases_.OfProject(project).Read([&](Connection& connection) -> Durations {
        constexpr Status kDone[] = {Status::Done};
        std::int64_t count = 0;
        std::int64_t sum = 0;
        std::int64_t longest = 0;
        for (const Block& block : ReadBlocks(connection, project, 0)) {
            count += Sum(block.counts, kDone);
            if (block.summary) {
                sum += block.summary->milliseconds;
                longest = std::max(longest, block.summary->longest);
                continue;
            }
            WhereClause where = RunsOf(project, 0, kDone);
            where.Add("id between ? and ?", {block.first, block.last});
            const auto rows = connection.Run("select start_at, end_at from execution " + where.sql, where.values);
            while (rows->Next()) {
                const std::int64_t took = Duration(rows->Text(0), rows->Text(1)).count();
                sum += took;
                longest = std::max(longest, took);
            }
        }
        if (count == 0) return {};
        return {.average = Seconds(sum) / static_cast<double>(count), .longest = Seconds(longest)};
    });
}

std::vector<RecentErrorExecution> History::GetRecentErrorExecutions(const std::string& project, std::int64_t limit) {
    return databases_.OfProject(project).Read([&](Connection& connection) {
        std::vector<RecentErrorExecution> recent;
        for (const ExecutionItem& item : connection.Select<ExecutionItem>(
                 "where project=? and status=? order by id desc limit ?", project, Text(Status::Error), limit))
            recent.push_back({.workflowName = item.name,
                              .errorMsg = "execution error",
                              .execTime = base::TimeText(item.createAt).substr(0, 19),
                              .duration = Seconds(Duration(item.startAt, item.endAt).count())});
        return recent;
    });
}

}  // namespace runs
