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

namespace storage {

// The one thread that changes a SQLite file. It commits all queued jobs in one transaction, because the flush to the
// disk takes longer than many jobs. When one of them fails, the transaction begins anew, with a savepoint for each job
// that lets a failing one undo only itself: savepoints copy every page that changes, and failures are rare.
class SqliteWriter {
public:
    struct Job {
        std::function<void(SqliteConnection&)> work;
        // Called on the writer's thread, so it must not block.
        std::function<void(std::exception_ptr)> done;
    };

    SqliteWriter(const Database& database, const std::string& file);
    ~SqliteWriter();  // finishes what is queued
    SqliteWriter(const SqliteWriter&) = delete;

    void Add(Job job);

private:
    struct Ended {
        Job job;
        std::exception_ptr failure;
    };

    bool Wait();
    std::optional<Job> Next();
    void Transact();
    void BeginAgain(std::span<Ended> jobs);
    std::exception_ptr Run(const Job& job);
    std::exception_ptr Try(const Job& job);  // within a savepoint

    const Database& database_;
    SqliteConnection connection_;
    SqliteCheckpoints checkpoints_;
    std::mutex mutex_;
    std::condition_variable added_;
    std::deque<Job> queue_;
    bool closing_ = false;
    std::thread thread_;
};

}  // namespace storage
