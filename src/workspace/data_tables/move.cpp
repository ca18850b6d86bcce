/*
 * Moves the data tables of a SQLite file into the databases of their projects, each in one write
 * that also leaves a mark with the table's uid. Tables with a mark are skipped, so the run can be
 * repeated; for them it only looks for changes in the file that are newer than the mark, and warns
 * of the latest. An Error leaves its table where it is and lets the next ones go on, while
 * Unavailable ends the whole run.
 */
#include "workspace/data_tables/move.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log/log.h"
#include "workspace/data_tables/cells.h"
#include "workspace/data_tables/open_data_table.h"
#include "workspace/data_tables/row_table.h"
#include "workspace/data_tables/table_change.h"

namespace workspace {
namespace {

std::optional<MovedDataTable> FindMoved(storage::Connection& connection, const std::string& uid) {
    return connection.Find<MovedDataTable>("where uid=?", uid);
}

base::Time LastChange(storage::Connection& file, const DataTable& table) {
    const std::string name = "dt_" + table.uid;
    if (!file.Value<std::int64_t>("select 1 from sqlite_master where name=?", name)) return table.updateAt;
    const auto row = file.Value<std::string>("select max(updated_at) from " + QuotedName(name));
    // The maximum over no rows is null, and then the time of the table's entry stands. Otherwise
    // the later of the two counts.
    return std::max(table.updateAt, row ? TimeOfCell(*row) : table.updateAt);
}

// SQLite keeps whatever another program has written into a column of numbers. One that holds others takes texts from
// now on, so that nothing is lost.
std::vector<DataTableColumn> Fitting(std::vector<DataTableColumn> columns, storage::Connection& file,
                                     const std::string& table) {
    for (DataTableColumn& column : columns) {
        if (IsLongText(column)) continue;
        // One cell is enough to decide. A text such as "n/a" in a column of numbers has the type
        // 'text' and makes the column one of texts, while nulls don't count.
        const auto misfit = file.Value<std::int64_t>(
            fmt::format("select 1 from {0} where {1} is not null and typeof({1}) not in ('integer', '{2}') limit 1",
                        QuotedName(table), QuotedName(column.name), SqliteType(column.Type())));
        if (misfit) column.type = NameOf(ColumnType::String);
    }
    return columns;
}

void Move(storage::Connection& file, DataTable table, storage::Connection& database, TableChange& change) {
    DataTable moved = table;
    moved.id = 0;
    moved.columns = "[]";
    moved.rowCount = 0;
    database.Insert(moved);
    OpenDataTable open(database, moved, &change);

    const std::string name = "dt_" + table.uid;
    const auto present = file.List<std::string>("select name from pragma_table_info(?)", name);
    std::vector<DataTableColumn> columns = table.Columns();
    if (present.empty()) {  // another program has failed to make it
        open.Create(columns);
    } else {
        // Columns that the entry lists but the table in the file lacks are dropped, as there is
        // nothing to read for them.
        std::erase_if(columns, [&](const DataTableColumn& column) {
            return std::ranges::find(present, column.name) == present.end();
        });
        open.Create(Fitting(columns, file, name));
        // The source keeps its old types and only the target gets those from Fitting, so the rows
        // are read as the file describes them.
        table.columns = json::Text(json::ToValue(columns));
        OpenDataTable from(file, table);
        // sqlite_sequence holds the highest id ever given, even if its row has gone: after rows 1
        // to 7 and the deletion of 7 it still says 7. Without an entry there, 0 is passed.
        open.TakeRows(from, file.Value<std::int64_t>("select seq from sqlite_sequence where name=?", name).value_or(0));
    }
    open.Finish();
    // Comes after the copying, so that the moved table ends up with the times it had in the file.
    database.Execute("update data_table_meta set create_at=?, update_at=? where id=?", table.createAt, table.updateAt,
                     moved.id);
    MovedDataTable mark{.uid = table.uid};
    database.Insert(mark);
}

}  // namespace

void MoveDataTables(storage::Database& file, const std::filesystem::path& path, storage::Databases& databases,
                    state::Locks& locks) {
    const auto tables =
        file.Read([](storage::Connection& connection) { return connection.Select<DataTable>("order by id"); });
    std::optional<std::pair<base::Time, const DataTable*>> left;  // the newest change that isn't in the databases
    for (const DataTable& table : tables) try {
            storage::Database& database = databases.OfProject(table.project);
            const auto find = [&](storage::Connection& connection) { return FindMoved(connection, table.uid); };
            if (const auto moved = database.Read(find)) {
                const base::Time changed =
                    file.Read([&](storage::Connection& connection) { return LastChange(connection, table); });
                // The pointer leads into tables, which must stay unchanged until the warning at
                // the end.
                if (changed > moved->createAt && (!left || changed > left->first)) left.emplace(changed, &table);
                continue;
            }
            // Processes may have copies of one file.
            TableChange change(database, &locks, table.uid);
            const bool is_new = change.Write([&](storage::Connection& connection) {
                change.RequireTurn();
                // Asked again within the turn, since another process may have moved the table
                // after the first look.
                if (FindMoved(connection, table.uid)) return false;
                file.Read([&](storage::Connection& source) { Move(source, table, connection, change); });
                return true;
            });
            if (is_new)
                base::log::Info("The data table {} ({}) has moved from {} to MySQL", table.name, table.uid,
                                path.native());
        } catch (const storage::Unavailable&) {
            throw;
        } catch (const base::Error& error) {
            base::log::Error("The data table {} ({}) stays in {}, where this server doesn't look for it: {} {}",
                             table.name, table.uid, path.native(), error.what(), error.Cause());
        }
    if (left)
        base::log::Warning(
            "{} has changes that were made after its data tables had moved to MySQL, the last one at {} in {} ({}). "
            "This server uses the tables in MySQL. Take over what you miss, and then put that file elsewhere",
            path.native(), base::TimeText(left->first), left->second->name, left->second->uid);
}

}  // namespace workspace
