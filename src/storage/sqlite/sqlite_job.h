#pragma once

#include <exception>
#include <functional>
#include <vector>

#include "storage/sqlite/sqlite_connection.h"

namespace storage {

// What the writer of a SQLite file does in one of its transactions.
struct SqliteJob {
    std::function<void(SqliteConnection&)> work;
    std::function<void(std::exception_ptr)> done;
    bool isAwaited = false;  // `done` only wakes a thread that waits, so it may be called on any
    bool isLarge = false;    // it writes megabytes, so it gets a transaction of its own, and others pass it
};

struct EndedJob {
    SqliteJob job;
    std::exception_ptr failure;
};
using EndedJobs = std::vector<EndedJob>;

}  // namespace storage
