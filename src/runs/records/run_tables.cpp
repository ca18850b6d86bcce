#include "runs/records/run_tables.h"

#include <algorithm>

#include "runs/placement/weekly_tables.h"

namespace runs {

std::int64_t RunTables::Change(std::string sql, std::vector<storage::Bound> values) const {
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
    values.insert(values.begin(), project_);
    return connection_.Run(table.selectSql + "where project=? and " + std::string(rest.substr(kWhere.size())), values);
}

void RunTables::AddProject(std::string& sql, std::vector<storage::Bound>& values) const {
    if (project_.empty()) return;
    sql += " and project=?";
    values.emplace_back(project_);
}

void RunTables::RethrowAsNeeded(const storage::NoSuchTable& error) const {
    if (week_.IsBase()) throw error;
    throw storage::TablesNeeded(WeeklyTables(week_, connection_.GetSplitting().partitions), error.Cause());
}

Week WeekForNewRun(const storage::Connection& connection, std::string_view uid) {
    return connection.GetSplitting().isOn ? Week::OfRun(uid) : Week();
}

std::vector<Week> WeeksToSearch(const storage::Connection& connection, std::string_view uid) {
    const storage::Splitting splitting = connection.GetSplitting();
    if (splitting.isOn) return {Week::OfRun(uid), Week()};
    if (splitting.isInUse) return {Week(), Week::OfRun(uid)};
    return {Week()};
}

std::vector<Week> ListedWeeks(storage::Splitting splitting) {
    if (!splitting.isInUse) return {Week()};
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
            if (week.IsBase()) throw;
        }
    }
}

std::optional<Week> LocateRun(storage::Connection& connection, std::string_view project, const std::string& uid) {
    return FindInWeeks(connection, WeeksToSearch(connection, uid), project, [&](const RunTables& tables) {
        const bool is_here = tables.Run("select 1 from " + tables.Executions() + " where uid=?", {uid})->Next();
        return is_here ? std::optional(tables.GetWeek()) : std::nullopt;
    });
}

RunTables TablesOfStoredRun(storage::Connection& connection, std::string_view project, const std::string& uid) {
    const auto week = connection.GetSplitting().isInUse ? LocateRun(connection, project, uid) : std::nullopt;
    return {connection, week.value_or(Week()), project};
}

}  // namespace runs
