#pragma once

#include <filesystem>
#include <string>

#include "state/locks.h"
#include "storage/database.h"

namespace workspace {

// Remembers a data table that has come from a process's own file, also once it is deleted.
struct MovedDataTable {
    std::int64_t id = 0;
    std::string uid;
    base::Time createAt;

    static storage::Layout Table() {
        return {.table = "data_table_moved",
                .lengths = {{"uid", 32}},
                .indexes = {storage::Unique("data_table_moved_uniq", {"uid"})}};
    }
};
BOOST_DESCRIBE_STRUCT(MovedDataTable, (), (id, uid, createAt))

// Copies the data tables of a SQLite file, each once and for good, to the databases of their projects, where they keep
// their uids and the ids of their rows. One that can't be moved is logged, and tried again at the next start. So is
// what was written to the file after its tables had moved. `path` is that of the file.
void MoveDataTables(storage::Database& file, const std::filesystem::path& path, storage::Databases& databases,
                    state::Locks& locks);

}  // namespace workspace
