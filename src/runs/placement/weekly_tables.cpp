#include "runs/placement/weekly_tables.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log/log.h"
#include "runs/history/summaries.h"
#include "runs/records/app_inst.h"
#include "runs/records/execution.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

storage::Table Partitioned(storage::Table table, int partitions) {
    for (storage::Index& index : table.indexes)
        if (index.unique) index.columns.push_back("project");
    table.partitionColumn = "project";
    table.partitions = partitions;
    return table;
}

void Prepare(storage::Database& database, const std::vector<Week>& weeks) {
    std::vector<storage::Table> tables;
    for (const Week week : weeks)
        std::ranges::move(WeeklyTables(week, database.GetSplitting().partitions), std::back_inserter(tables));
    if (!tables.empty()) database.Prepare(tables);
}

}  // namespace

std::vector<storage::Table> WeeklyTables(Week week, int partitions) {
    const std::string suffix = week.Suffix();
    // A week is known by its table of runs, so that one is made last.
    return {WithSuffix(storage::TableOf<ExecutionSummary>(), suffix),
            Partitioned(WithSuffix(storage::TableOf<AppInst>(), suffix), partitions),
            Partitioned(WithSuffix(storage::TableOf<Execution>(), suffix), partitions)};
}

std::vector<Week> ReadWeeks(storage::Connection& connection) {
    constexpr std::string_view kPrefix = "execution_";
    std::vector<Week> weeks;
    for (const std::string& name :
         connection.List<std::string>("select table_name from information_schema.tables where table_schema=database()"))
        if (name.starts_with(kPrefix))
            if (const auto week = Week::Parse(std::string_view(name).substr(kPrefix.size()))) weeks.push_back(*week);
    std::ranges::sort(weeks);
    return weeks;
}

void PrepareSplitting(storage::Database& database, bool is_on, int partitions) {
    const std::vector<Week> weeks = database.Read(ReadWeeks);
    database.SetSplitting({.isOn = is_on, .isInUse = is_on || !weeks.empty(), .partitions = std::max(partitions, 0)});
    Prepare(database, weeks);
    CreateWeekTables(database);
}

void CreateWeekTables(storage::Database& database) {
    const base::Time now = base::Now();
    if (database.GetSplitting().isOn) Prepare(database, {Week::Of(now), Week::Of(now, 1)});
}

void DropEmptyWeeks(storage::Database& database) {
    if (!database.GetSplitting().isInUse) return;
    // A run that was accepted last week may still be on its way into its first row.
    const Week oldest_kept = Week::Of(base::Now(), -1);
    for (const Week week : database.Read(ReadWeeks)) {
        if (week >= oldest_kept) return;
        const auto drop_if_empty = [&](storage::Connection& connection) {
            const RunTables tables(connection, week);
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
