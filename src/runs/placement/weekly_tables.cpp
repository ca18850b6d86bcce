/*
 * Creates the weekly run tables ahead of need and drops old ones that are empty. PrepareSplitting
 * must come first, since it sets the splitting options that the other functions read from the
 * database object.
 */
#include "runs/placement/weekly_tables.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log/log.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

void Prepare(storage::Database& database, const std::vector<Week>& weeks) {
    std::vector<storage::Table> tables;
    for (const Week week : weeks)
        std::ranges::move(WeeklyTables(week, database.GetSplitting().partitions), std::back_inserter(tables));
    if (!tables.empty()) database.Prepare(tables);
}

}  // namespace

void PrepareSplitting(storage::Database& database, bool is_on, int partitions) {
    const std::vector<Week> weeks = database.Read(ReadWeeks);
    // Set before Prepare, which takes the partition count from here. Existing weeks keep isInUse
    // true even when splitting is off, so DropEmptyWeeks still goes through them.
    database.SetSplitting({.isOn = is_on, .isInUse = is_on || !weeks.empty(), .partitions = std::max(partitions, 0)});
    Prepare(database, weeks);
    CreateWeekTables(database);
}

void CreateWeekTables(storage::Database& database) {
    const base::Time now = base::Now();
    // Next week's tables are made too, so that they exist when the week turns.
    if (database.GetSplitting().isOn) Prepare(database, {Week::Of(now), Week::Of(now, 1)});
}

void DropEmptyWeeks(storage::Database& database) {
    if (!database.GetSplitting().isInUse) return;
    // A run that was accepted last week may still be on its way into its first row.
    const Week oldest_kept = Week::Of(base::Now(), -1);
    for (const Week week : database.Read(ReadWeeks)) {
        // Returning here relies on ReadWeeks giving the oldest week first: in week 20, weeks 17
        // and 18 are examined, while 19 ends the loop.
        if (week >= oldest_kept) return;
        const auto drop_if_empty = [&](storage::Connection& connection) {
            const RunTables tables(connection, week);
            // A single row in the executions table keeps all three tables of the week.
            if (connection.Value<std::int64_t>("select 1 from " + tables.Executions() + " limit 1")) return false;
            connection.Execute(fmt::format("drop table if exists {}, {}, {}", tables.Summaries(), tables.Instances(),
                                           tables.Executions()));
            return true;
        };
        if (database.Write(drop_if_empty, storage::Isolation::ReadCommitted))
            base::log::Info("The tables of week {} were empty and have been dropped", week.Text());
    }
}

}  // namespace runs
