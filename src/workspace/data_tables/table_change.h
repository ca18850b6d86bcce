#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "state/locks.h"
#include "storage/database.h"
#include "workspace/data_tables/data_table.h"

namespace workspace {

// A column with its name in MySQL, which takes few texts as names.
struct MysqlColumn : DataTableColumn {
    std::string sqlName;

    static std::vector<MysqlColumn> Of(const DataTable& table) {
        return json::To<std::vector<MysqlColumn>>(json::Parse(table.columns));
    }
};
BOOST_DESCRIBE_STRUCT(MysqlColumn, (DataTableColumn), (sqlName))

// One write to a data table, which may also change its columns, or make or delete the table.
//
// MySQL commits each change of a table's definition by itself, and with it all that the transaction has done. So a
// write that needs new columns ends at first. They are added, which nobody notices before the table's description names
// them, and the write begins anew. What the description doesn't name afterwards is dropped: deleted columns, and those
// that a failed write has left unused. Changes of one table take turns. What a killed process leaves goes with the
// table's next change; a table without a description, with a later start.
class TableChange {
public:
    // SQLite needs no `locks`.
    TableChange(storage::Database& database, state::Locks* locks, std::string uid)
        : database_(database), locks_(locks), uid_(std::move(uid)) {}
    ~TableChange();
    TableChange(const TableChange&) = delete;

    // Returns what `job` returns, which gets the connection.
    template <class Job>
    auto Write(const Job& job) {
        for (;;) try {
                return database_.Write(
                    [&](storage::Connection& connection) {
                        taken_ = 0;
                        return job(connection);
                    },
                    // Writers of one table don't wait for each other, nor for an import.
                    storage::Isolation::ReadCommitted);
            } catch (const Wish& wish) {
                Prepare(wish.columns);
            }
    }

    // These are for jobs on MySQL. The first gives the names of new columns.
    std::vector<std::string> TakeColumns(const std::vector<DataTableColumn>& columns);
    // Nobody else changes the columns meanwhile.
    void RequireTurn() const {
        if (!turn_) throw Wish{};
    }

    // Drops what killed processes have left of tables that were never described, or are no longer.
    static void DropForgotten(storage::Database& database, state::Locks& locks);

private:
    struct Wish {
        std::vector<DataTableColumn> columns;
    };

    void Prepare(const std::vector<DataTableColumn>& columns);
    void DropUnused();

    storage::Database& database_;
    state::Locks* const locks_;
    const std::string uid_;
    state::LockHandle turn_;
    std::set<std::string> seen_;  // the SQL table's columns when this turn began, and those that it has added
    std::vector<MysqlColumn> ready_;
    std::size_t taken_ = 0;  // so many of them, in their order
};

}  // namespace workspace
