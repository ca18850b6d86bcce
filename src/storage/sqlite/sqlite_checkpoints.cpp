#include "storage/sqlite/sqlite_checkpoints.h"

namespace storage {
namespace {

// Little at a time: a flush of the log waits until the disk has written what was moved.
constexpr int kCheckpointPages = 250;
// SQLite begins the log anew only when all of it has been moved and nobody reads from it. Under steady load that never
// happens by itself, so with a log of this length the writer pauses to move the rest, as soon as that is little.
constexpr int kLargeLogPages = 32 * kCheckpointPages;
// From this length on it also waits for the readers, for a moment.
constexpr int kHugeLogPages = 2 * kLargeLogPages;
// One that reads for long, such as a backup, would hold it up each time.
constexpr auto kRestBetweenWaits = std::chrono::seconds(5);

}  // namespace

SqliteCheckpoints::SqliteCheckpoints(const std::string& file)
    : connection_(file, SqliteConnection::Use::Write), thread_([this](const std::stop_token& stop) { Loop(stop); }) {}

void SqliteCheckpoints::Committed(SqliteConnection& writer) {
    const int pages = writer.LogPages();
    const auto now = std::chrono::steady_clock::now();
    bool waits = false;
    {
        const std::lock_guard lock(mutex_);
        pages_ = pages;
        if (pages_ < moved_) moved_ = tried_ = blocked_ = 0;  // the log has begun anew
        const bool is_due = pages_ >= kLargeLogPages && pages_ >= tried_ + kCheckpointPages;
        const bool is_little = pages_ <= moved_ + kCheckpointPages || pages_ >= kHugeLogPages;
        if (!is_due || !is_little || moving_) {
            if (pages_ >= moved_ + kCheckpointPages) grown_.notify_one();
            return;
        }
        moved_ = tried_ = pages_;
        waits = pages >= kHugeLogPages &&
                (blocked_ == 0 || pages >= 2 * blocked_ || now >= blocked_at_ + kRestBetweenWaits);
    }
    if (!writer.Checkpoint(waits ? SQLITE_CHECKPOINT_RESTART : SQLITE_CHECKPOINT_PASSIVE) && waits) {
        const std::lock_guard lock(mutex_);
        blocked_ = pages;
        blocked_at_ = now;
    }
}

void SqliteCheckpoints::Loop(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (grown_.wait(lock, stop, [this] { return pages_ >= moved_ + kCheckpointPages; })) {
        moved_ = pages_;
        moving_ = true;
        lock.unlock();
        connection_.Checkpoint(SQLITE_CHECKPOINT_PASSIVE);
        // Else the writer would wait for all of this at its own next checkpoint.
        connection_.FlushFile();
        lock.lock();
        moving_ = false;
    }
}

}  // namespace storage
