/*
 * Makes committed transactions durable and passes their jobs on only afterwards. Add either
 * flushes on the caller's thread or puts the jobs into `committed_`, from where Loop takes them as
 * one batch. Both paths end in Flush, which writes the log in pieces, calls fdatasync and hands
 * the jobs to `tell_`. `mutex_` guards what Add and Loop share, while `flushed_` needs no lock as
 * long as one thread at a time calls Add.
 */
#include "storage/sqlite/sqlite_flusher.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <utility>

#include "base/log/log.h"

namespace storage {
namespace {

// So few callers would wait longer for the other thread to wake than others wait for the writer that flushes itself.
constexpr std::size_t kFew = 4;
constexpr int kPieceOfPages = 64;
constexpr off64_t kPageInLog = 4096 + 24;

base::File OpenLog(const std::string& path) {
    base::File log(::open(path.c_str(), O_RDWR | O_CLOEXEC));
    // The file may be new, and its name not on the disk yet.
    const base::File folder(::open(std::filesystem::absolute(path).parent_path().c_str(), O_DIRECTORY | O_CLOEXEC));
    if (!log.IsOpen() || !folder.IsOpen() || ::fsync(folder.Number()) != 0)
        throw Unavailable(path + ": " + std::strerror(errno));
    return log;
}

}  // namespace

void EndAfterFailedFlush(const std::string& file, int reason) {
    base::log::Error("The server ends, since the disk has refused what was written to {}: {}", file,
                     std::strerror(reason));
    // _Exit runs no destructors and no exit handlers, so the message has to be out before it.
    base::log::Close();
    std::_Exit(2);
}

SqliteFlusher::SqliteFlusher(const std::string& file, Contents contents, std::function<void(EndedJobs)> tell,
                             std::function<void()> on_begin)
    : log_path_(file + "-wal"),
      contents_(contents),
      log_(OpenLog(log_path_)),
      tell_(std::move(tell)),
      on_begin_(std::move(on_begin)),
      thread_([this](const std::stop_token& stop) { Loop(stop); }) {}

// After the stop, the wait in Loop still returns true while jobs are left, so they are flushed
// before join returns.
SqliteFlusher::~SqliteFlusher() {
    thread_.request_stop();
    thread_.join();
}

void SqliteFlusher::Add(EndedJobs committed, int pages, bool is_last) {
    {
        const std::lock_guard lock(mutex_);
        if (!is_last || committed.size() > kFew || is_flushing_ || !committed_.empty()) {
            // This is the length of the whole log, so the latest one replaces the earlier and
            // covers their jobs, too.
            pages_ = pages;
            committed_.insert(committed_.end(), std::make_move_iterator(committed.begin()),
                              std::make_move_iterator(committed.end()));
            has_waiting_ = true;
            // During a flush no wake-up is needed: Loop looks at `committed_` again before it
            // sleeps.
            if (!is_flushing_) added_.notify_one();
            return;
        }
    }
    Flush(std::move(committed), pages);
}

void SqliteFlusher::Loop(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (added_.wait(lock, stop, [this] { return !committed_.empty(); })) {
        is_flushing_ = true;
        EndedJobs committed = std::exchange(committed_, {});
        const int pages = pages_;
        has_waiting_ = false;
        lock.unlock();
        on_begin_();
        Flush(std::move(committed), pages);
        lock.lock();
        is_flushing_ = false;
    }
}

void SqliteFlusher::Flush(EndedJobs committed, int pages) {
    if (!WriteInPieces(pages) || ::fdatasync(log_.Number()) != 0) {
        if (contents_ == Contents::Original) EndAfterFailedFlush(log_path_, errno);
        const auto failure = std::make_exception_ptr(Damaged(log_path_ + ": " + std::strerror(errno)));
        // A job that has failed already keeps its first reason.
        for (EndedJob& ended : committed)
            if (!ended.failure) ended.failure = failure;
    }
    tell_(std::move(committed));
}

// The disk serves one flush after the other, so a short one of another file would wait for all that this one writes.
bool SqliteFlusher::WriteInPieces(int pages) {
    if (pages < flushed_) flushed_ = 0;  // the log has begun anew
    constexpr unsigned kWriteAndWait = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
    // With 200 pages and nothing flushed, three pieces of 64 go out here and the last 8 are left
    // to fdatasync. That call is needed in any case, since sync_file_range stores neither metadata
    // nor what is in the disk's own cache.
    for (; pages - flushed_ > kPieceOfPages; flushed_ += kPieceOfPages)
        if (::sync_file_range(log_.Number(), flushed_ * kPageInLog, kPieceOfPages * kPageInLog, kWriteAndWait) != 0)
            return false;
    flushed_ = pages;
    return true;
}

}  // namespace storage
