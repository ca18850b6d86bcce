#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace workspace {

// What the cells of a column are. Whoever treats them differently has a `switch` without `default`, so that the
// compiler names the places that a new type concerns.
enum class ColumnType : std::uint8_t { String, Number, Boolean, Datetime };
std::string NameOf(ColumnType type);
bool HoldsTimes(ColumnType type);

// A column that people have made. Beside them, each table has `id`, `created_at` and `updated_at`.
struct DataTableColumn {
    std::string name;
    std::string type;     // the name of its ColumnType, as it is stored
    bool unique = false;  // no two rows have the same value there

    // A name that this version doesn't know stands for texts.
    ColumnType Type() const;
};
BOOST_DESCRIBE_STRUCT(DataTableColumn, (), (name, type, unique))

// Describes one table of a project. Its rows are in a SQL table of their own.
struct DataTable {
    std::int64_t id = 0;
    std::string name;
    std::string project;
    std::string user;           // who created it
    std::string uid;            // names the table to workflows and callers, and its SQL table
    std::string columns;        // a list of DataTableColumn, as JSON
    std::int64_t rowCount = 0;  // SQLite would have to count a million rows one by one
    bool cellsChecked = false;  // they are in the form that ToCell gives them, as far as they fit their columns
    base::Time createAt;
    base::Time updateAt;  // of this description, not of the rows

    std::vector<DataTableColumn> Columns() const {
        return json::To<std::vector<DataTableColumn>>(json::Parse(columns));
    }

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DataTable, (),
                      (id, name, project, user, uid, columns, rowCount, cellsChecked, createAt, updateAt))

bool IsDataTableType(std::string_view type);
// Whether every table has a column of this name, in whatever letter case.
bool IsReservedColumn(std::string_view name);
// Whether it is one of the two times that the table itself keeps for each row.
bool IsKeptTime(std::string_view name);

[[noreturn]] void RefuseUnknownColumn(std::string_view name);

// A name as part of a statement, whatever it consists of.
std::string QuotedName(std::string_view name);

}  // namespace workspace
