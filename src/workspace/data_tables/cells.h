#pragma once

#include <string>
#include <string_view>

#include "storage/connection.h"
#include "workspace/data_tables/data_table.h"

// How the cells of data tables are stored and shown.
namespace workspace {

// The one way into a column, and to a comparison with its cells: every value from a file, a node or a request passes
// it.
//
//   string    the text as it is
//   number    a double, of which no whole number loses digits
//   boolean   1 or 0; "true", "t" and the pages' words for yes, such as "ja", also mean 1
//   datetime  the text that is shown: "2026-03-02T09:05:00+01:00"; without an offset it is UTC. A number of at least
//   nine
//             digits counts the seconds since 1970, or the milliseconds.
//
// An empty text is null, except among texts; where no two may be alike, it is null there, too. Throws Failure for a
// value that doesn't fit, with `column` and `value` among its reason's values. What it returns is valid as long as the
// value and `made`, in which it keeps what it had to convert.
storage::Bound ToCell(const DataTableColumn& column, std::string_view text, std::string& made);
storage::Bound ToCell(const DataTableColumn& column, const json::Value& value, std::string& made);

// The cell as text, or null. Tables of other programs may hold what ToCell would refuse: it stays as it is.
json::Value ShownCell(const storage::Rows& rows, int column, ColumnType type);

// The time of a row's change as it is stored, local with its offset.
std::string RowTime(base::Time time);
std::string ShownRowTime(std::string stored);
// Any text that is shown as a time; without an offset it is UTC.
base::Time TimeOfCell(std::string_view text);
// A cell's time as UTC text, in which times compare: "2026-03-02 08:05:00".
std::string UtcSeconds(std::string_view text);

}  // namespace workspace
