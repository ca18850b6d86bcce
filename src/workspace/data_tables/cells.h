#pragma once

#include <string>
#include <string_view>

#include "storage/connection.h"

// How the cells of data tables are stored and shown.
namespace workspace {

// The value to store, valid as long as `value` is. Throws Error for a list or an object.
storage::Bound ToCell(std::string_view column, const json::Value& value);

// Throws Error for a whole number of which a column of numbers would lose digits, such as a long id.
void CheckKeepsDigits(const storage::Bound& cell);

// The cell as text, or null. Times have the form of JSON answers; what is no time stays as it is.
json::Value ShownCell(const storage::Rows& rows, int column, std::string_view type);

// The time of a row's change as it is stored, local with its offset: SQLite compares such times by their instant.
std::string RowTime(base::Time time);
std::string ShownRowTime(std::string stored);
// Any text that is shown as a time; without an offset it is UTC.
base::Time TimeOfCell(std::string_view text);

}  // namespace workspace
