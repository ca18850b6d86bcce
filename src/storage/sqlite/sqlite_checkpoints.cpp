#include "storage/sqlite/sqlite_checkpoints.h"

#include <algorithm>
#include <cerrno>

#include "base/log/log.h"
#include "storage/sqlite/sqlite_flusher.h"

namespace storage {
namespace {

// Little at a time: a flush of the log waits until the disk has written what was moved.
constexpr int kCheckpointPages = 250;
// SQLite begins the log anew only when all of it has been moved and nobody reads from it. Under steady load that never
// happens by itself, so with a log of this length the writer pauses to move the rest, as soon as that is little.
constexpr int kLargeLogPages = 64 * kCheckpointPages;
// From this length on it also waits for the readers, for a moment.
constexpr int kHugeLogPages = 2 * kLargeLogPages;
// So long a log remains when somebody has read for minutes. Moving it takes the disk some time, so the writer slows
// down then: else the log would grow as fast as it is moved.
constexpr int kLaggingLogPages = 16 * kLargeLogPages;
constexpr auto kPauseWhenLagging = std::chrono::milliseconds(1);
// One that reads for long, such as a backup, would hold it up each time.
constexpr auto kRestBetweenWaits = std::chrono::seconds(5);

}  // namespace

SqliteCheckpoints::SqliteCheckpoints(const std::string& file, Contents contents)
    : file_(file),
      contents_(contents),
      connection_(file, SqliteConnection::Use::Write),
      thread_([this](const std::stop_token& stop) { Loop(stop); }) {}

void SqliteCheckpoints::Committed(SqliteConnection& writer) {
    const int pages = writer.LogPages();
    const auto now = std::chrono::steady_clock::now();
    std::unique_lock lock(mutex_);
    pages_ = pages;
    if (pages_ < begun_) moved_ = begun_ = tried_ = blocked_ = 0;  // the log has begun anew
    if (!IsWritersTurn()) {
        if (pages_ >= begun_ + kCheckpointPages) grown_.notify_one();
        const bool lags = moving_ && pages_ >= kLaggingLogPages;
        lock.unlock();
        if (lags) std::this_thread::sleep_for(kPauseWhenLagging);
        return;
    }
    begun_ = tried_ = pages_;
    const bool waits =
        pages >= kHugeLogPages && (blocked_ == 0 || pages >= 2 * blocked_ || now >= blocked_at_ + kRestBetweenWaits);
    lock.unlock();
    const SqliteConnection::Moved moved =
        writer.Checkpoint(waits ? SQLITE_CHECKPOINT_RESTART : SQLITE_CHECKPOINT_PASSIVE);
    if (moved.isRefused) Refused();
    if (!moved.isDone && waits) {
        blocked_ = pages;
        blocked_at_ = now;
    }
}

// What is little for the writer to move grows with the log, so that this comes to an end even where the log grows as
// fast as it is moved.
bool SqliteCheckpoints::IsWritersTurn() const {
    return !moving_ && pages_ >= kLargeLogPages && pages_ >= tried_ + kCheckpointPages &&
           pages_ - moved_ <= std::max(kCheckpointPages, pages_ / 256);
}

void SqliteCheckpoints::Loop(const std::stop_token& stop) {
    connection_.FlushOften();
    std::unique_lock lock(mutex_);
    while (grown_.wait(lock, stop, [this] { return pages_ >= begun_ + kCheckpointPages && !IsWritersTurn(); })) {
        begun_ = pages_;
        moving_ = true;
        lock.unlock();
        const SqliteConnection::Moved moved = connection_.Checkpoint(SQLITE_CHECKPOINT_PASSIVE);
        // Else the writer would wait for all of this at its own next checkpoint.
        if (!connection_.FlushFile() || moved.isRefused) Refused();
        lock.lock();
        moved_ = moved.pages;
        moving_ = false;
    }
}

void SqliteCheckpoints::Refused() const {
    if (contents_ == Contents::Original) EndAfterFailedFlush(file_, errno);
    base::log::Error("The disk has refused what was written to {}", file_);
}

}  // namespace storage
