#pragma once

namespace storage {
class Connection;
}

namespace workspace {

// Brings the tables of a SQLite file that another program or an older version has written into the form that this one
// reads. What is in it already stays untouched.
void TakeOverDataTables(storage::Connection& connection);

}  // namespace workspace
