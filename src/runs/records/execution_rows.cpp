/*
 * Answers questions about stored runs with plain SQL: what an update may write, which row is the
 * last before a moment, and how runs are linked. Links lead from a run back to its caller or first
 * run. They stand in the run's own row, or only in `sub_execution` for one on "fast", so the walks
 * look in both. HasOpenRelative climbs from one run to its origin, then asks FindOrigins, which
 * climbs from all open runs of the project, whether the two meet.
 */
#include "runs/records/execution_rows.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "runs/records/open_run.h"
#include "runs/records/where_clause.h"

namespace runs {
namespace {

constexpr int kMaxSteps = 50;  // from one run to the next: workflows may start each other for ever

}  // namespace

// Values are bound by position: ChangedValues has to begin with the one for `update_at` and go on
// in the order of ChangingColumns, then comes the search text, and the uid is last.
void UpdateExecution(const RunTables& tables, const Execution& run) {
    std::string sql = "update " + tables.Executions() + " set update_at=?, " + storage::ChangingColumns<Execution>();
    std::vector<storage::Bound> values = storage::Connection::ChangedValues(run);
    if (!run.searchText.empty()) {
        sql += ", search_text=case search_text when '' then ? else search_text end";
        values.emplace_back(run.searchText);
    }
    values.emplace_back(run.uid);
    tables.Change(sql + " where uid=?", std::move(values));
}

std::int64_t LastRow(const RunTables& tables) {
    return tables.Connection().Value<std::int64_t>("select max(id) from " + tables.Executions()).value_or(0);
}

// Halves the range of ids. `before` is 0 or an older row, and the rows looked at from `after` on
// held no older one. With 100 rows, of which 1 to 80 are older but 50 has a time ahead: the middle
// 50 reads 50 to 69, so `before` is 69; 85 finds none; 77 reads 77 to 96 and gives 80; 82 and 81
// find none, and 80 is returned. Gaps between ids do no harm, since each read starts at the next
// row there is.
std::int64_t LastRowBefore(const RunTables& tables, base::Time moment) {
    // Several at once, so that one from a time when the machine's clock was ahead doesn't hide the older ones behind
    // it.
    const std::string sql = "select id, create_at from " + tables.Executions() + " where id>=? order by id limit 20";
    std::int64_t before = 0;  // this row is older, and so are nearly all up to it
    std::int64_t after = LastRow(tables) + 1;
    while (before + 1 < after) {
        const std::int64_t middle = before + (after - before) / 2;
        const storage::Bound values[] = {middle};
        std::int64_t older = 0;
        for (const auto rows = tables.Connection().Run(sql, values); rows->Next();)
            if (rows->Time(1) < moment) older = rows->Integer(0);
        if (older == 0) after = middle;
        else before = older;
    }
    return before;
}

// Asks for the smallest project beyond the last one until `min` gives null. That is one query for
// each project, and the names come out sorted and without duplicates.
std::vector<std::string> ProjectsWithRuns(const RunTables& tables) {
    storage::Connection& connection = tables.Connection();
    const std::string first = "select min(project) from " + tables.Executions();
    std::vector<std::string> projects;
    for (auto project = connection.Value<std::string>(first); project;
         project = connection.Value<std::string>(first + " where project>?", *project))
        projects.push_back(*project);
    return projects;
}

std::set<std::string> FindOrigins(storage::Connection& connection, const std::string& project) {
    std::set<std::string> origins;
    std::vector<std::string> found;
    const auto add = [&](std::string uid) {
        // `origins` also remembers what was visited: a uid goes into `found` only the first time,
        // so links in a circle come to an end.
        if (!uid.empty() && origins.insert(uid).second) found.push_back(std::move(uid));
    };
    const auto read = [&](const RunTables& tables, const WhereClause& where) {
        const auto rows =
            tables.Run("select p_uid, first_uid from " + tables.Executions() + " " + where.sql, where.values);
        while (rows->Next())
            for (const int column : {0, 1}) add(rows->Text(column));
    };
    // One on "fast" has only the link to its caller.
    for (std::string& caller : connection.List<std::string>(
             "select p_uid from sub_execution join open_run on uid=c_uid where project=? and fast=?", project, true))
        add(std::move(caller));
    ForEachWeek(connection, StoredWeeks(connection), project,
                [&](const RunTables& tables) { read(tables, RunsOf(project, 0, kOpenStatuses)); });
    // Starts at 1 because the links of the open runs themselves, read above, were the first step.
    // The exchange is needed since `add` appends to `found` during the loop: what it adds is the
    // next round.
    for (int step = 1; step < kMaxSteps && !found.empty(); ++step)
        for (const std::string& uid : std::exchange(found, {})) {
            WhereClause where;
            where.Add("uid=?", {uid});
            read(TablesOfStoredRun(connection, project, uid), where);
        }
    return origins;
}

bool HasOpenRelative(storage::Connection& connection, const std::string& project, std::string uid) {
    for (int step = 0; step < kMaxSteps; ++step) {
        const RunTables tables = TablesOfStoredRun(connection, project, uid);
        const auto rows = tables.Run(
            "select case first_uid when '' then p_uid else first_uid end from " + tables.Executions() + " where uid=?",
            {uid});
        // One on "fast" has only the link to its caller.
        const auto origin =
            rows->Next()
                ? rows->Text(0)
                : connection.Value<std::string>("select p_uid from sub_execution where c_uid=?", uid).value_or("");
        // Nothing leads further back, so `uid` is now the first run.
        if (origin.empty()) break;
        uid = origin;
    }
    // The first run may be open itself. If it has ended, another run that it started may still be
    // open, and then it is among the origins of that one.
    return connection.Count<OpenRun>("where uid=?", uid) > 0 || FindOrigins(connection, project).contains(uid);
}

bool HasStartedOthers(storage::Connection& connection, const std::string& uid) {
    // Those on "fast" have only this link.
    if (connection.Value<std::int64_t>("select 1 from sub_execution where p_uid=? limit 1", uid)) return true;
    const auto find = [&](const RunTables& tables) {
        // The second condition keeps an empty uid from matching all runs that nobody started.
        return connection.Value<std::int64_t>(
            "select 1 from " + tables.Executions() + " where p_uid=? and p_uid<>'' limit 1", uid);
    };
    return FindInWeeks(connection, StoredWeeks(connection), {}, find).has_value();
}

std::vector<std::string> UidsOfOpenRuns(storage::Connection& connection) {
    std::vector<std::string> uids;
    for (const std::string& project : ProjectsWithRuns(RunTables(connection, Week()))) {
        const WhereClause where = RunsOf(project, 0, kOpenStatuses);
        const auto rows = connection.Run("select uid from execution " + where.sql, where.values);
        while (rows->Next()) uids.push_back(rows->Text(0));
    }
    // Shorter uids come first, so "9" stands before "10", which the order of plain text would turn
    // round.
    std::ranges::sort(uids, {}, [](const std::string& uid) { return std::pair(uid.size(), uid); });
    return uids;
}

}  // namespace runs
