#pragma once

#include <string>

#include "runs/records/run_tables.h"

namespace runs {

// Builds one result from the tables that a project's lists span, newest first and in one snapshot:
// `add(result, tables)`.
template <class Result, class Add>
Result Gather(storage::Databases& databases, const std::string& project, Add&& add) {
    return databases.OfProject(project).Read([&](storage::Connection& connection) {
        Result result{};
        ForEachWeek(connection, ListedWeeks(connection.GetSplitting()), project,
                    [&](const RunTables& tables) { add(result, tables); });
        return result;
    });
}

}  // namespace runs
