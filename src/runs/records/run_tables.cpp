/*
 * Decides which tables a statement about runs goes to: those of one ISO week or the base tables.
 * The free functions turn a uid, the clock or the schema into an ordered list of weeks, and
 * ForEachWeek hands the work a RunTables for each in turn. Reads through it pass over a week
 * without tables, whereas Insert and Append turn the same error into TablesNeeded, which carries
 * the definitions to make. The base tables get neither treatment: when they are missing, the error
 * goes to the caller.
 */
#include "runs/records/run_tables.h"

#include <algorithm>

#include "runs/records/app_inst.h"
#include "runs/records/execution.h"
#include "runs/records/execution_summary.h"

namespace runs {
namespace {

storage::Table Partitioned(storage::Table table, int partitions) {
    // MySQL wants the partitioning column in every unique key. Uniqueness then holds within one
    // project only.
    for (storage::Index& index : table.indexes)
        if (index.unique) index.columns.push_back("project");
    table.partitionColumn = "project";
    table.partitions = partitions;
    return table;
}

}  // namespace

std::int64_t RunTables::Change(std::string sql, std::vector<storage::Bound> values) const {
    // The condition goes at the very end: "... where uid=?" becomes "... where uid=? and
    // project=?". An "order by" or "limit" in the statement would break it, and a bare "or" would
    // leave its first half unrestricted.
    AddProject(sql, values);
    return connection_.Change(sql, values);
}

std::unique_ptr<storage::Rows> RunTables::Run(std::string sql, std::vector<storage::Bound> values) const {
    AddProject(sql, values);
    return connection_.Run(sql, values);
}

std::unique_ptr<storage::Rows> RunTables::Query(const storage::Table& table, std::string_view rest,
                                                std::vector<storage::Bound> values) const {
    if (project_.empty()) return connection_.Run(table.selectSql + std::string(rest), values);
    constexpr std::string_view kWhere = "where ";
    // Here the project comes first, in the text and so in the values, which lets `rest` go on with
    // an "order by" or a "limit": "where uid=?" becomes "where project=? and uid=?".
    values.insert(values.begin(), project_);
    return connection_.Run(table.selectSql + "where project=? and " + std::string(rest.substr(kWhere.size())), values);
}

void RunTables::AddProject(std::string& sql, std::vector<storage::Bound>& values) const {
    // Also the case for base tables, since the constructor drops the project for them.
    if (project_.empty()) return;
    sql += " and project=?";
    values.emplace_back(project_);
}

void RunTables::RethrowAsNeeded(const storage::NoSuchTable& error) const {
    // Only weekly tables are made on demand.
    if (week_.IsBase()) throw error;
    throw storage::TablesNeeded(WeeklyTables(week_, connection_.GetSplitting().partitions), error.Cause());
}

std::vector<storage::Table> WeeklyTables(Week week, int partitions) {
    // Summaries get the suffix but no partitions, so their unique indexes stay as they are.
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
    // The schema promises no order. Weeks compare as numbers, so 202452 comes before 202501.
    std::ranges::sort(weeks);
    return weeks;
}

Week WeekForNewRun(const storage::Connection& connection, std::string_view uid) {
    return connection.GetSplitting().isOn ? Week::OfRun(uid) : Week();
}

std::vector<Week> WeeksToSearch(const storage::Connection& connection, std::string_view uid) {
    const storage::Splitting splitting = connection.GetSplitting();
    // OfRun never gives the base week, so the two places always differ.
    if (splitting.isOn) return {Week::OfRun(uid), Week()};
    if (splitting.isInUse) return {Week(), Week::OfRun(uid)};
    return {Week()};
}

std::vector<Week> ListedWeeks(storage::Splitting splitting) {
    if (!splitting.isInUse) return {Week()};
    // Read once for both weeks: if the week turned between two readings, this week and the last
    // could come out the same.
    const base::Time now = base::Now();
    if (splitting.isOn) return {Week::Of(now), Week::Of(now, -1), Week()};
    return {Week(), Week::Of(now), Week::Of(now, -1)};
}

std::vector<Week> StoredWeeks(storage::Connection& connection) {
    std::vector<Week> weeks = connection.GetSplitting().isInUse ? ReadWeeks(connection) : std::vector<Week>();
    weeks.insert(weeks.begin(), Week());
    return weeks;
}

void ForEachWeek(storage::Connection& connection, const std::vector<Week>& weeks, std::string_view project,
                 const std::function<void(const RunTables&)>& work) {
    for (const Week week : weeks) {
        try {
            work(RunTables(connection, week, project));
        } catch (const storage::NoSuchTable&) {
            // Whatever `work` did before it met the missing table stays done.
            if (week.IsBase()) throw;
        }
    }
}

std::optional<Week> LocateRun(storage::Connection& connection, std::string_view project, const std::string& uid) {
    return FindInWeeks(connection, WeeksToSearch(connection, uid), project, [&](const RunTables& tables) {
        // With an empty project the statement has no project condition and finds the uid in any
        // project.
        const bool is_here = tables.Run("select 1 from " + tables.Executions() + " where uid=?", {uid})->Next();
        // A hit in the base tables is an optional that holds Week(), which is not the same as
        // nothing.
        return is_here ? std::optional(tables.GetWeek()) : std::nullopt;
    });
}

RunTables TablesOfStoredRun(storage::Connection& connection, std::string_view project, const std::string& uid) {
    const auto week = connection.GetSplitting().isInUse ? LocateRun(connection, project, uid) : std::nullopt;
    // A run that isn't found falls back to the base tables.
    return {connection, week.value_or(Week()), project};
}

}  // namespace runs
