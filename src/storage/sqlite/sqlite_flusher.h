#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

#include "base/files/file.h"
#include "storage/database.h"
#include "storage/sqlite/sqlite_job.h"

namespace storage {

// Ends the process after a failed flush: nobody can tell then what is on the disk, and the next flush would succeed
// without what was lost. The next start stores anew what the log has (StoreLeftLog).
[[noreturn]] void EndAfterFailedFlush(const std::string& file, int reason);

// Flushes to the disk what the writer has committed, and only then has anybody told of it. The writer goes on
// meanwhile, and the next flush covers all that it has committed by then.
class SqliteFlusher {
public:
    // Neither function may block: `tell` gets the jobs that are on the disk, and `on_begin` is called when a flush has
    // taken all that waited for one. The write-ahead log of `file` must be there already.
    SqliteFlusher(const std::string& file, Contents contents, std::function<void(EndedJobs)> tell,
                  std::function<void()> on_begin);
    ~SqliteFlusher();  // flushes what is left
    SqliteFlusher(const SqliteFlusher&) = delete;

    // The jobs of a transaction that is committed, and the log's length after it. `is_last`: the writer has nothing
    // else to do, so its own thread flushes, if the jobs are few and no other flush is going on.
    void Add(EndedJobs committed, int pages, bool is_last);
    // Whether committed jobs wait for the end of another flush.
    bool HasWaiting() const { return has_waiting_; }

private:
    void Loop(const std::stop_token& stop);
    void Flush(EndedJobs committed, int pages);
    bool WriteInPieces(int pages);

    const std::string log_path_;
    const Contents contents_;
    const base::File log_;
    const std::function<void(EndedJobs)> tell_;
    const std::function<void()> on_begin_;
    std::mutex mutex_;
    std::condition_variable_any added_;
    EndedJobs committed_;
    std::atomic<bool> has_waiting_ = false;  // some are in `committed_`
    int pages_ = 0;
    bool is_flushing_ = false;
    int flushed_ = 0;  // pages of the log; only the thread that flushes uses it
    std::jthread thread_;
};

}  // namespace storage
