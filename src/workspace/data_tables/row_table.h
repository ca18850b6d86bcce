#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database.h"
#include "workspace/data_tables/data_table.h"

namespace workspace {

class TableChange;

// The SQL table that holds the rows of a data table, with all in which SQLite and MySQL differ there. Besides the
// described columns it has `id`, `created_at` and `updated_at`.
class RowTable {
public:
    // Only a write that may change the table's columns has a `change`.
    static std::unique_ptr<RowTable> Of(storage::Connection& connection, const DataTable& table, TableChange* change);
    virtual ~RowTable() = default;

    // Names are quoted.
    const std::string& Name() const { return name_; }
    virtual std::string NameOf(const DataTableColumn& column) const = 0;
    // The UTC time of a cell as text, to the second, as UtcSeconds gives it. Null for what is no time.
    virtual std::string UtcOf(std::string_view cell) const = 0;
    // Whether the cell of a column of numbers holds one.
    virtual std::string HoldsNumber(std::string_view cell) const = 0;
    // How many bytes a text may have that is looked for in cells.
    virtual std::size_t MaxSearched() const = 0;
    // The name of the column in which another row has the value already.
    virtual std::string TakenColumn(const storage::DuplicateKey& error) const = 0;

    // Throws Error when a table can't have so many columns of these types.
    virtual void RequireRoom(const std::vector<DataTableColumn>& columns) const = 0;
    // Nobody else changes the columns until this write ends.
    virtual void TakeTurn() = 0;
    virtual void Create() = 0;
    virtual void Drop() = 0;
    // `columns` are all that it has then. The last ones are new.
    virtual void AddColumns(const std::vector<DataTableColumn>& columns, std::size_t added) = 0;
    // `columns` are all that it has, also this one.
    virtual void DropColumn(const DataTableColumn& column, const std::vector<DataTableColumn>& columns) = 0;
    // What the table's description says of its columns.
    virtual std::string Describe(const std::vector<DataTableColumn>& columns) const = 0;

protected:
    RowTable(storage::Connection& connection, const DataTable& table)
        : connection_(connection), uid_(table.uid), name_(QuotedName("dt_" + table.uid)) {}

    storage::Connection& connection_;
    const std::string uid_;
    const std::string name_;
};

// In which type of SQL a column has its cells.
std::string_view SqliteType(ColumnType type);
std::string_view MysqlType(ColumnType type);
inline bool IsLongText(const DataTableColumn& column) { return MysqlType(column.Type()) == "longtext"; }

std::unique_ptr<RowTable> SqliteRowTable(storage::Connection& connection, const DataTable& table);
std::unique_ptr<RowTable> MysqlRowTable(storage::Connection& connection, const DataTable& table, TableChange* change);

// Nobody changes the definition of the SQL table until this transaction ends, so it has the columns that the data
// table's description names from now on. False when there is none.
bool HoldRowTable(storage::Connection& connection, const std::string& uid);

}  // namespace workspace
