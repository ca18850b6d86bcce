/*
 * Collects SQL conditions together with the values for their question marks, and runs selects with
 * them.
 */
#include "runs/terms.h"

namespace runs {

void Terms::Add(std::string_view term, std::initializer_list<storage::Bound> bound) {
    sql += sql.empty() ? "where " : " and ";
    sql += term;
    values.insert(values.end(), bound);
}

Terms RunsOf(const std::string& project, std::int64_t workflow_id, std::span<const Status> statuses) {
    Terms terms;
    terms.Add("project=?", {project});
    // An id of 0 or less leaves the workflow open.
    if (workflow_id > 0) terms.Add("workflow_id=?", {workflow_id});
    terms.Add("status " + In(statuses.size()), {});
    // Same order as the marks: project, workflow if given, then the statuses.
    for (const Status status : statuses) terms.values.emplace_back(Text(status));
    return terms;
}

std::string In(std::size_t values) {
    // The first mark is already there, so 3 gives "in (?,?,?)" after two rounds.
    std::string sql = "in (?";
    for (; values > 1; --values) sql += ",?";
    return sql + ")";
}

std::vector<std::int64_t> Numbers(storage::Connection& connection, std::string_view select, const Terms& terms) {
    std::vector<std::int64_t> numbers;
    const auto rows = connection.Run(std::string(select) + " " + terms.sql, terms.values);
    while (rows->Next()) numbers.push_back(rows->Integer(0));
    return numbers;
}

}  // namespace runs
