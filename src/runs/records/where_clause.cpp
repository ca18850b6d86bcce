/*
 * Builds conditions and their values side by side; the placeholders are matched by position, so
 * both must grow in the same order.
 */
#include "runs/records/where_clause.h"

namespace runs {

void WhereClause::Add(std::string_view term, std::initializer_list<storage::Bound> bound) {
    // Terms are joined without brackets, so one that contains "or" must bring its own.
    sql += sql.empty() ? "where " : " and ";
    sql += term;
    values.insert(values.end(), bound);
}

WhereClause RunsOf(const std::string& project, std::int64_t workflow_id, std::span<const Status> statuses) {
    WhereClause where;
    where.Add("project=?", {project});
    if (workflow_id > 0) where.Add("workflow_id=?", {workflow_id});
    where.Add("status " + In(statuses.size()), {});
    // Follows the "in" term at once, one value for each placeholder. At least one status is
    // needed, since In(0) still gives one placeholder.
    for (const Status status : statuses) where.values.emplace_back(Text(status));
    return where;
}

std::string In(std::size_t values) {
    std::string sql = "in (?";
    for (; values > 1; --values) sql += ",?";
    return sql + ")";
}

std::vector<std::int64_t> Numbers(storage::Connection& connection, std::string_view select, const WhereClause& where) {
    std::vector<std::int64_t> numbers;
    const auto rows = connection.Run(std::string(select) + " " + where.sql, where.values);
    while (rows->Next()) numbers.push_back(rows->Integer(0));
    return numbers;
}

}  // namespace runs
