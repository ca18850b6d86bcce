/*
 * Answers questions about a project's executions: filtered lists, today's count, durations and
 * recent errors, each inside one Read of that project's database. A list request goes through
 * GetExecutionList, which checks the status and strips the keyword, then takes the word index on
 * SQLite when a keyword is left, and Browse otherwise. Both ways count first, then find the ids of
 * the page, then load the rows by id. SQL text and bound values grow side by side, so a new
 * condition must add its value at the matching place.
 */
#include "runs/history.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <initializer_list>

#include "runs/date_range.h"
#include "runs/execution_rows.h"
#include "runs/status.h"

namespace runs {
namespace {

// A total of 5000 from a limited count therefore means "5000 or more".
constexpr std::int64_t kMostCounted = 5000;
constexpr std::int64_t kMeasured = 10'000;
// A row is written within this time before or after its run starts. Only a run that waited longer for its turn is
// overlooked where a list is narrowed by time.
constexpr std::chrono::hours kDrift{1};

// All that a run can have. They become a part of SQL.
const std::vector<std::string> kStatuses = {"todo", "doing", "done", "error", "stop", "pause", "stopping", "resume"};

// Conditions with their values. The texts belong to the caller.
struct Terms {
    // The question marks in `sql` and the entries of `values` stand in the same order.
    std::string sql;
    std::vector<storage::Bound> values;

    // The first term opens with "where", later ones with "and": two calls give "where project=?
    // and workflow_id=?".
    void Add(std::string_view term, std::initializer_list<storage::Bound> bound) {
        sql += sql.empty() ? "where " : " and ";
        sql += term;
        values.insert(values.end(), bound);
    }
};

// "2026-03-02" begins at midnight.
base::Time ToTime(const std::string& bound) {
    return base::TimeFromText(bound.size() == 10 ? bound + " 00:00:00" : bound);
}

// Narrows twice, by id because ids follow the time of writing, and by `start_at`, which decides
// exactly. For a start of 10:00 the id bound is taken at 09:00, so a row written at 09:30 whose
// run began at 10:10 stays in. A bound that yields the zero time gets no id condition, just the
// text comparison. `id` is the column's name as the calling query knows it.
void AddTimes(storage::Connection& connection, const ExecutionFilter& filter, std::string_view id, Terms& terms) {
    if (!filter.startFrom.empty()) {
        if (const base::Time from = ToTime(filter.startFrom); from != base::Time{})
            terms.Add(fmt::format("{}>?", id), {LastRowBefore(connection, from - kDrift)});
        terms.Add("start_at>=?", {filter.startFrom});
    }
    if (!filter.startTo.empty()) {
        if (const base::Time to = ToTime(filter.startTo); to != base::Time{})
            terms.Add(fmt::format("{}<=?", id), {LastRowBefore(connection, to + kDrift)});
        terms.Add("start_at<=?", {filter.startTo});
    }
}

// Puts the texts between quotes without escaping them, so they must come from kStatuses;
// GetExecutionList checks the filter's status before it gets here. "done" and "error" give: status
// in ('done','error').
std::string HasStatus(const std::vector<std::string>& statuses) {
    return fmt::format("status in ('{}')", fmt::join(statuses, "','"));
}

// Collects the first column of the result. A count query yields one row, which is why callers may
// take front() of it.
std::vector<std::int64_t> Numbers(storage::Connection& connection, std::string_view sql,
                                  const std::vector<storage::Bound>& values) {
    std::vector<std::int64_t> numbers;
    const auto rows = connection.Run(sql, values);
    while (rows->Next()) numbers.push_back(rows->Integer(0));
    return numbers;
}

// Keeps the order of `ids`, and so the sorting of the page. An id without a row is left out.
std::vector<ExecutionItem> Items(storage::Connection& connection, const std::vector<std::int64_t>& ids) {
    std::vector<ExecutionItem> items;
    for (const std::int64_t id : ids)
        if (auto item = connection.Find<ExecutionItem>("where id=?", id)) items.push_back(std::move(*item));
    return items;
}

// The rows of one status lie in their order in the index, those of several don't: the newest of each are put together.
std::string PageSql(const std::string& where, const std::vector<std::string>& statuses) {
    // `where` must not be empty, since " and status=" follows it. SQLite takes no "order by"
    // directly inside a part of a union, hence the select around each part; the status doubles as
    // the alias of that inner table.
    std::string parts;
    for (const std::string& status : statuses)
        parts +=
            fmt::format("{}select * from (select id from execution {} and status='{}' order by id desc limit ?) {}",
                        parts.empty() ? "" : " union all ", where, status, status);
    return fmt::format("select id from ({}) p order by id desc limit ? offset ?", parts);
}

accounts::Page<ExecutionItem> Browse(storage::Connection& connection, const ExecutionFilter& filter,
                                     const std::string& keyword) {
    const std::vector<std::string> statuses = filter.status.empty() ? kStatuses : std::vector{filter.status};
    Terms terms;
    terms.Add("project=?", {filter.project});
    if (filter.workflowId > 0) terms.Add("workflow_id=?", {filter.workflowId});
    // Marks how many values belong to project and workflow. If the count is still the same after
    // the times and the keyword, the total can be counted exactly; otherwise counting stops at
    // kMostCounted.
    const std::size_t indexed = terms.values.size();
    AddTimes(connection, filter, "id", terms);
    // Terms doesn't own its texts, so the pattern needs a variable that lives until the last query
    // has run, not a temporary inside the condition.
    const std::string pattern = "%" + keyword + "%";
    if (!keyword.empty()) terms.Add("search_text like ?", {pattern});

    const std::string in = " and " + HasStatus(statuses);
    accounts::Page<ExecutionItem> page;
    if (terms.values.size() == indexed) {
        page.total =
            Numbers(connection, "select count(*) from execution " + terms.sql + (filter.status.empty() ? "" : in),
                    terms.values)
                .front();
    } else {
        // A copy, because the terms are bound again below for the page, without this limit.
        std::vector<storage::Bound> values = terms.values;
        values.emplace_back(kMostCounted);
        page.total =
            Numbers(connection,
                    fmt::format("select count(*) from (select id from execution {}{} limit ?) c", terms.sql, in),
                    values)
                .front();
    }

    const std::int64_t limit = accounts::PageLimit(filter.limit);
    const std::int64_t offset = accounts::PageOffset(filter.offset);
    std::vector<storage::Bound> values;
    // Follows the question marks of PageSql: per status the terms and an inner limit, then the
    // outer limit and offset. The whole page may come from a single status, so each part has to
    // deliver limit + offset ids. For project "p", status "done", limit 20 and offset 40 the
    // values are p, 60, 20, 40; without a status filter the first two are repeated eight times.
    for (std::size_t part = 0; part < statuses.size(); ++part) {
        values.insert(values.end(), terms.values.begin(), terms.values.end());
        values.emplace_back(limit + offset);
    }
    values.insert(values.end(), {limit, offset});
    page.list = Items(connection, Numbers(connection, PageSql(terms.sql, statuses), values));
    return page;
}

// The word index answers in the order of the rows, newest first, and stops when the page is full. It also knows the
// columns that narrow the search; the rows have the last word.
accounts::Page<ExecutionItem> SearchFor(storage::Connection& connection, const ExecutionFilter& filter,
                                        const std::string& words) {
    // `words` arrives as a quoted search expression, with a star behind it when beginnings of
    // words count too.
    std::string match = fmt::format("search_text:{} AND project:\"{}\"", words, filter.project);
    if (filter.workflowId > 0) match += fmt::format(" AND workflow_id:\"{}\"", filter.workflowId);
    if (!filter.status.empty()) match += fmt::format(" AND status:\"{}\"", filter.status);
    Terms terms;
    terms.Add("f.execution_fts match ?", {match});
    terms.Add("e.project=?", {filter.project});
    if (filter.workflowId > 0) terms.Add("e.workflow_id=?", {filter.workflowId});
    if (!filter.status.empty()) terms.Add("e.status=?", {filter.status});
    AddTimes(connection, filter, "f.rowid", terms);
    // SQLite keeps the order of a cross join: the word index is read first, and each hit looks up
    // its row by id. With the tables swapped, the newest-first order of the index would be lost.
    const std::string found = "select f.rowid from execution_fts f cross join execution e on e.id=f.rowid " + terms.sql;

    accounts::Page<ExecutionItem> page;
    terms.values.emplace_back(kMostCounted);
    page.total = Numbers(connection, fmt::format("select count(*) from ({} limit ?)", found), terms.values).front();
    // The last place held the limit of the count. It now takes the page's limit, and the offset
    // goes behind it, as the second query has one question mark more.
    terms.values.back() = accounts::PageLimit(filter.limit);
    terms.values.emplace_back(accounts::PageOffset(filter.offset));
    page.list = Items(connection, Numbers(connection, found + " order by f.rowid desc limit ? offset ?", terms.values));
    return page;
}

// To find words by their beginning, the index puts all runs together that have one. Where more runs than are counted
// have the whole word, that would take long and help nobody.
accounts::Page<ExecutionItem> Search(storage::Connection& connection, const ExecutionFilter& filter,
                                     const std::string& keyword) {
    // The count stops at 5000, so equality means that the limit was reached. With 4999 hits the
    // second search runs, and its page and total replace the first ones.
    auto page = SearchFor(connection, filter, fmt::format("\"{}\"", keyword));
    return page.total == kMostCounted ? page : SearchFor(connection, filter, fmt::format("\"{}\"*", keyword));
}

// Gives 0 when either text yields no time. From 10:00:00 to 10:01:30 it is 90.
double Seconds(const std::string& start, const std::string& end) {
    const base::Time from = base::TimeFromText(start);
    const base::Time to = base::TimeFromText(end);
    return from == base::Time{} || to == base::Time{} ? 0 : std::chrono::duration<double>(to - from).count();
}

}  // namespace

accounts::Page<ExecutionItem> History::GetExecutionList(const ExecutionFilter& filter) {
    // Must come before any SQL is built, since the status becomes part of its text. An unknown one
    // gives an empty page.
    if (!filter.status.empty() && std::ranges::find(kStatuses, filter.status) == kStatuses.end()) return {};
    std::string keyword = filter.keyword;
    // A quote would end the quoted phrase in the index query. A keyword of nothing but quotes
    // becomes empty and no longer filters.
    std::erase_if(keyword, [](char one) { return one == '"' || one == '\0'; });
    return databases_.OfProject(filter.project).Read([&](storage::Connection& connection) {
        return !keyword.empty() && connection.IsSqlite() ? Search(connection, filter, keyword)
                                                         : Browse(connection, filter, keyword);
    });
}

// Goes by id, thus by when a row was written, not by `start_at`: rows after the last one before
// local midnight count as today's.
std::int64_t History::GetTodayExecutionCount(const std::string& project) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // With their status named, an index finds the newest ones.
        return connection.Count<Execution>("where project=? and id>? and " + HasStatus(kStatuses), project,
                                           LastRowBefore(connection, ToTime(DateDaysAgo(0))));
    });
}

Durations History::GetAvgAndMaxDuration(const std::string& project) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        const storage::Bound values[] = {project, Text(Status::Done), kMeasured};
        const auto rows = connection.Run(
            "select start_at, end_at from execution where project=? and status=? order by id desc limit ?", values);
        Durations durations;
        int count = 0;
        // A run whose times can't be read still counts, with 0 seconds. Runs of 10 and 20 seconds
        // give an average of 15 and a longest of 20.
        for (; rows->Next(); ++count) {
            const double seconds = Seconds(rows->Text(0), rows->Text(1));
            durations.average += seconds;
            durations.longest = std::max(durations.longest, seconds);
        }
        // Without any finished run both figures keep their initial values, and nothing is divided
        // by 0.
        if (count > 0) durations.average /= count;
        return durations;
    });
}

std::vector<RecentErrorExecution> History::GetRecentErrorExecutions(const std::string& project, std::int64_t limit) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        std::vector<RecentErrorExecution> recent;
        // The message is a fixed text, not the run's own error. The time loses its milliseconds:
        // 19 characters reach from the year to the seconds.
        for (const ExecutionItem& item : connection.Select<ExecutionItem>(
                 "where project=? and status=? order by id desc limit ?", project, Text(Status::Error), limit))
            recent.push_back({.workflowName = item.name,
                              .errorMsg = "execution error",
                              .execTime = base::TimeText(item.createAt).substr(0, 19),
                              .duration = Seconds(item.startAt, item.endAt)});
        return recent;
    });
}

}  // namespace runs
