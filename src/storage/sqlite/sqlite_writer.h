#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>

#include "storage/database.h"
#include "storage/sqlite/sqlite_checkpoints.h"
#include "storage/sqlite/sqlite_connection.h"
#include "storage/sqlite/sqlite_flusher.h"
#include "storage/sqlite/sqlite_job.h"

namespace storage {

// The one thread that changes a SQLite file. It commits all queued jobs in one transaction, because a commit takes
// longer than many jobs. When one of them fails, the transaction begins anew, with a savepoint for each job that lets a
// failing one undo only itself: savepoints copy every page that changes, and failures are rare. Large jobs are
// committed one by one, in turns with all others that have come meanwhile.
class SqliteWriter {
public:
    // `tell` gets the jobs that have ended, in their order, on any thread. It must not block.
    SqliteWriter(const Database& database, const std::string& file, Contents contents,
                 std::function<void(EndedJobs)> tell);
    ~SqliteWriter();  // finishes what is queued
    SqliteWriter(const SqliteWriter&) = delete;

    void Add(SqliteJob job);

private:
    void OnFlushBegins();
    bool Wait();
    bool TakesLarge();
    std::optional<SqliteJob> Next();
    std::optional<SqliteJob> NextLarge();
    void Transact();
    void BeginAgain(std::span<EndedJob> jobs);
    std::exception_ptr Run(const SqliteJob& job);
    std::exception_ptr Try(const SqliteJob& job);  // within a savepoint

    const Database& database_;
    const std::function<void(EndedJobs)> tell_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<SqliteJob> queue_;
    std::deque<SqliteJob> large_;
    bool last_was_large_ = false;
    bool closing_ = false;
    SqliteConnection connection_;
    SqliteCheckpoints checkpoints_;
    SqliteFlusher flusher_;
    std::thread thread_;
};

}  // namespace storage
