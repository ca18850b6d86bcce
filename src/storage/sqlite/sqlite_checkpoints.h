#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "storage/database.h"
#include "storage/sqlite/sqlite_connection.h"

namespace storage {

// Moves what was committed from the write-ahead log into the database file, on a thread of its own: the writer goes on
// meanwhile.
class SqliteCheckpoints {
public:
    SqliteCheckpoints(const std::string& file, Contents contents);
    SqliteCheckpoints(const SqliteCheckpoints&) = delete;

    // To be called by the writer after each commit.
    void Committed(SqliteConnection& writer);

private:
    bool IsWritersTurn() const;
    void Loop(const std::stop_token& stop);
    void Refused() const;

    const std::string file_;
    const Contents contents_;
    SqliteConnection connection_;
    std::mutex mutex_;
    std::condition_variable_any grown_;
    int pages_ = 0;
    int moved_ = 0;    // so many pages of the log are in the database file
    int begun_ = 0;    // the log's length when the last checkpoint began
    int tried_ = 0;    // and at the writer's own last one
    int blocked_ = 0;  // and when readers last kept it from beginning anew
    std::chrono::steady_clock::time_point blocked_at_;
    bool moving_ = false;
    std::jthread thread_;
};

}  // namespace storage
