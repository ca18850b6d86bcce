#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runs/records/week.h"
#include "runs/records/where_clause.h"
#include "storage/database.h"

namespace runs {

// The tables `execution`, `app_inst` and `execution_summary` of one week, or the base tables, in the database of one
// connection. Every statement that may meet a weekly table goes through here; ids repeat from week to week. Weekly
// tables may be partitioned by project, so with a `project` their statements name it. The `project` string must outlive
// this object.
class RunTables {
public:
    RunTables(storage::Connection& connection, Week week, std::string_view project = {})
        : connection_(connection), week_(week), project_(week.IsBase() ? std::string_view() : project) {}

    storage::Connection& Connection() const { return connection_; }
    Week GetWeek() const { return week_; }

    std::string Executions() const { return "execution" + week_.Suffix(); }
    std::string Instances() const { return "app_inst" + week_.Suffix(); }
    std::string Summaries() const { return "execution_summary" + week_.Suffix(); }

    // These work like those of a Connection. `rest` begins with "where ".
    template <json::Record T, class... Values>
    std::vector<T> Select(std::string_view rest, const Values&... values) const {
        std::vector<T> records;
        const auto rows = Query(TableOf<T>(), rest, {storage::Connection::ToBound(values)...});
        while (rows->Next()) records.push_back(storage::Connection::ReadRecord<T>(*rows));
        return records;
    }
    template <json::Record T, class... Values>
    std::optional<T> Find(std::string_view rest, const Values&... values) const {
        const auto rows = Query(TableOf<T>(), rest, {storage::Connection::ToBound(values)...});
        if (!rows->Next()) return std::nullopt;
        return storage::Connection::ReadRecord<T>(*rows);
    }

    // Makes the week's tables if they are missing; the job then runs again.
    template <json::Record T>
    void Insert(T& record) const try {
        connection_.Insert(record, TableOf<T>().insertSql);
    } catch (const storage::NoSuchTable& error) {
        RethrowAsNeeded(error);
    }
    template <json::Record T>
    void Append(T& record) const try {
        connection_.Append(record, TableOf<T>().insertSql);
    } catch (const storage::NoSuchTable& error) {
        RethrowAsNeeded(error);
    }

    // Sets `update_at` too. `rest` ends with its conditions.
    template <json::Record T, class... Values>
    std::int64_t Update(std::string_view rest, const Values&... values) const {
        return Change("update `" + TableOf<T>().name + "` set update_at=?, " + std::string(rest),
                      {base::Now(), storage::Connection::ToBound(values)...});
    }
    template <json::Record T, class... Values>
    std::int64_t Save(const T& record, std::string_view where, const Values&... values) const {
        return Change("update `" + TableOf<T>().name + "` set update_at=?, " + storage::ChangingColumns<T>() + " " +
                          std::string(where),
                      storage::Connection::ChangedValues(record, values...));
    }
    // Any statement that ends with its conditions.
    std::int64_t Change(std::string sql, std::vector<storage::Bound> values) const;
    std::unique_ptr<storage::Rows> Run(std::string sql, std::vector<storage::Bound> values) const;

private:
    // Valid until this thread asks for the same record in another week.
    template <json::Record T>
    const storage::Table& TableOf() const {
        if (week_.IsBase()) return storage::TableOf<T>();
        thread_local Week cached_week;
        thread_local storage::Table cached;
        if (cached_week != week_) cached = storage::WithSuffix(storage::TableOf<T>(), week_.Suffix());
        cached_week = week_;
        return cached;
    }

    std::unique_ptr<storage::Rows> Query(const storage::Table& table, std::string_view rest,
                                         std::vector<storage::Bound> values) const;
    void AddProject(std::string& sql, std::vector<storage::Bound>& values) const;
    [[noreturn]] void RethrowAsNeeded(const storage::NoSuchTable& error) const;

    storage::Connection& connection_;
    const Week week_;
    const std::string_view project_;
};

// What the tables of a week are made from. Their columns and indexes are those of the base tables; unique indexes also
// have the project, as partitions demand.
std::vector<storage::Table> WeeklyTables(Week week, int partitions);
// The weeks that have tables, oldest first.
std::vector<Week> ReadWeeks(storage::Connection& connection);

// Where a run that has no rows yet will be stored.
Week WeekForNewRun(const storage::Connection& connection, std::string_view uid);
// Where a stored run may lie, the likelier place first: splitting may have been switched on or off since.
std::vector<Week> WeeksToSearch(const storage::Connection& connection, std::string_view uid);
// What lists and figures span, newest first: this week, the last one and the base tables.
std::vector<Week> ListedWeeks(storage::Splitting splitting);
// All that the database has, oldest first, after the base tables.
std::vector<Week> StoredWeeks(storage::Connection& connection);

// Skips the weeks whose tables were never made, or have been dropped.
void ForEachWeek(storage::Connection& connection, const std::vector<Week>& weeks, std::string_view project,
                 const std::function<void(const RunTables&)>& work);

// The first result that `look` has, an optional, in one of these weeks.
template <class Look>
auto FindInWeeks(storage::Connection& connection, const std::vector<Week>& weeks, std::string_view project,
                 Look&& look) {
    std::invoke_result_t<Look&, const RunTables&> found;
    ForEachWeek(connection, weeks, project, [&](const RunTables& tables) {
        if (!found) found = look(tables);
    });
    return found;
}

// Where the run's row lies; nothing when it has none. The project may be empty where it isn't known.
std::optional<Week> LocateRun(storage::Connection& connection, std::string_view project, const std::string& uid);
// For a run whose row is known to exist. Without weekly tables this costs no statement.
RunTables TablesOfStoredRun(storage::Connection& connection, std::string_view project, const std::string& uid);

}  // namespace runs
