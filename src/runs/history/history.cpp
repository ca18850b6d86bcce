/*
 * Lists stored runs, newest first, across the tables that `Gather` visits. `GetExecutionList`
 * cleans the filter and then uses `Browse`, or `Find` if there is a keyword, on each group of
 * tables with the same page. Both take `page.total` for the number of matches that came before, so
 * they raise it only after adding rows.
 */
#include "runs/history/history.h"

#include <algorithm>

#include "runs/history/gather.h"
#include "runs/history/search.h"

namespace runs {
namespace {

constexpr std::int64_t kMaxCounted = 5000;

using RunPage = accounts::Page<ListedExecution>;

// Adds to the page those of the next matching rows that belong on it. `page.total` counts the rows before them.
void AddRows(RunPage& page, const RunTables& tables, const ExecutionFilter& filter,
             const std::vector<std::int64_t>& ids) {
    const std::int64_t missing = accounts::PageLimit(filter.limit) - std::ssize(page.list);
    if (missing <= 0) return;
    // With an offset of 10 and 8 matches in the newer tables, the first two ids here are skipped.
    for (const std::int64_t id :
         accounts::PageOf(ids, missing, accounts::PageOffset(filter.offset) - page.total).list) {
        auto run = tables.Find<StoredExecution>("where id=?", id).value();
        if (run.startAt == base::Time{}) run.startAt = run.createAt;
        run.TellHoursApart();
        // Only the listed part of the run is kept; `createAt` is dropped.
        page.list.push_back(std::move(run));
    }
}

void Browse(RunPage& page, const RunTables& tables, const ExecutionFilter& filter) {
    const Selection selection(tables, filter);
    for (const auto& stretch : selection.Stretches()) {
        const bool is_full = std::ssize(page.list) >= accounts::PageLimit(filter.limit);
        // Rows are read only for stretches that reach the page. With an offset of 20 and stretches
        // of 15 and 10, the first ends at 15 and is merely counted, while the second ends at 25
        // and is read.
        if (!is_full && page.total + stretch.count > accounts::PageOffset(filter.offset))
            AddRows(page, tables, filter, selection.Rows(stretch));
        page.total += stretch.count;
    }
}

void Find(RunPage& page, const RunTables& tables, const ExecutionFilter& filter) {
    const auto page_end = static_cast<std::size_t>(accounts::PageOffset(filter.offset)) +
                          static_cast<std::size_t>(accounts::PageLimit(filter.limit));
    // A page beyond the counted limit still gets its rows: an offset of 6,000 and a limit of 20
    // search for 6,020 matches. If newer tables had 2,000 of them, 4,020 are asked for here.
    const std::size_t wanted = std::max<std::size_t>(page_end, kMaxCounted);
    const auto found = static_cast<std::size_t>(page.total);
    // Also keeps the unsigned difference below from wrapping.
    if (found >= wanted) return;
    const std::vector<std::int64_t> ids = Search(tables, filter, wanted - found);
    AddRows(page, tables, filter, ids);
    page.total += std::ssize(ids);
}

}  // namespace

accounts::Page<ListedExecution> History::GetExecutionList(ExecutionFilter filter) {
    filter.with.workflowId = std::max<std::int64_t>(filter.with.workflowId, 0);
    // Comes before the choice below, so a keyword of nothing but quotes lists all runs instead of
    // searching.
    std::erase_if(filter.keyword, [](char one) { return one == '"' || one == '\0'; });
    const auto add = filter.keyword.empty() ? Browse : Find;
    RunPage page = Gather<RunPage>(databases_, filter.project,
                                   [&](RunPage& so_far, const RunTables& tables) { add(so_far, tables, filter); });
    // Capped only at the end, because `AddRows` needs the real count to find its place.
    if (!filter.keyword.empty()) page.total = std::min(page.total, kMaxCounted);
    return page;
}

std::vector<StoredExecution> History::GetRecentErrorExecutions(const std::string& project, std::int64_t workflow_id,
                                                               std::int64_t limit) {
    using Runs = std::vector<StoredExecution>;
    return Gather<Runs>(databases_, project, [&](Runs& recent, const RunTables& tables) {
        // The limit holds for all tables together: with 10 wanted and 4 found, the next tables are
        // asked for 6.
        const std::int64_t missing = limit - std::ssize(recent);
        auto found = workflow_id > 0
                         ? tables.Select<StoredExecution>(
                               "where project=? and workflow_id=? and status=? order by id desc limit ?", project,
                               workflow_id, Text(Status::Error), missing)
                         : tables.Select<StoredExecution>("where project=? and status=? order by id desc limit ?",
                                                          project, Text(Status::Error), missing);
        std::ranges::move(found, std::back_inserter(recent));
    });
}

}  // namespace runs
