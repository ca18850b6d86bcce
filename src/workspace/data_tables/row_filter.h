#pragma once

#include <deque>
#include <string>
#include <vector>

#include "storage/connection.h"
#include "workspace/data_tables/data_table.h"

namespace workspace {

class RowTable;

// A condition on the rows to read. A day without a time means the whole day, in UTC.
struct RowFilter {
    std::string column;  // also "id", "createdAt" or "updatedAt"
    std::string operator_;
    std::string value;
    std::string value2;  // the upper end of "between"
    // Whether times are compared as somebody sees them whose clock the value names, as in "2026-03-02 00:00:00-03:00":
    // a moment by that clock, and one without an offset as it stands.
    bool asShown = false;

    bool operator==(const RowFilter&) const = default;
};

// Numbers and switches count as the text that they are; what is no condition is left out.
std::vector<RowFilter> ReadRowFilters(const json::Value& list);

// Throws Error for a condition on an unknown column, one that the column's type doesn't take, and a value that no cell
// of the column can have. A wholly blank condition is none.
void CheckRowFilter(const RowFilter& filter, const std::vector<DataTableColumn>& columns);

// Whether it is wholly blank, or has nothing to compare with where its operator needs something.
bool LacksValue(const RowFilter& filter);

// Selects the rows that meet all conditions: " where ..." with the values to bind, or nothing. Conditions on unknown
// columns, and those that the column's type doesn't take, are left out. Valid as long as the filters are.
struct RowSelection {
    std::string sql;
    std::vector<storage::Bound> values;
    std::deque<std::string> made;  // what the values refer to
};
RowSelection BuildFilterSql(const std::vector<RowFilter>& filters, const std::vector<DataTableColumn>& columns,
                            const RowTable& table);

}  // namespace workspace
