#include "runs/records/execution_rows.h"

#include <algorithm>
#include <optional>

#include "runs/records/where_clause.h"

namespace runs {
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

std::vector<std::string> ProjectsWithRuns(const RunTables& tables) {
    storage::Connection& connection = tables.Connection();
    const std::string first = "select min(project) from " + tables.Executions();
    std::vector<std::string> projects;
    for (auto project = connection.Value<std::string>(first); project;
         project = connection.Value<std::string>(first + " where project>?", *project))
        projects.push_back(*project);
    return projects;
}

std::vector<std::string> UidsOfOpenRuns(storage::Connection& connection) {
    std::vector<std::string> uids;
    for (const std::string& project : ProjectsWithRuns(RunTables(connection, Week()))) {
        const WhereClause where = RunsOf(project, 0, kOpenStatuses);
        const auto rows = connection.Run("select uid from execution " + where.sql, where.values);
        while (rows->Next()) uids.push_back(rows->Text(0));
    }
    std::ranges::sort(uids, {}, [](const std::string& uid) { return std::pair(uid.size(), uid); });
    return uids;
}

}  // namespace runs
