#include "storage/sqlite/sqlite_pool.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace storage {
namespace {

// Reads are over in microseconds, so waiting for a connection is cheaper than opening more than the processor can use.
// A thread that waits longer than this gets one all the same: somebody does slow work inside a read.
constexpr std::chrono::milliseconds kTimeout(50);

}  // namespace

SqlitePool::SqlitePool(std::string file)
    : file_(std::move(file)), enough_(std::clamp(2 * std::thread::hardware_concurrency(), 4u, 32u)) {}

void SqlitePool::Attach(const std::string& beside) {
    const std::lock_guard lock(mutex_);
    beside_ = beside;
    idle_.clear();
}

std::unique_ptr<SqliteConnection> SqlitePool::Take() {
    std::string beside;
    {
        std::unique_lock lock(mutex_);
        if (idle_.empty() && lent_ >= enough_) returned_.wait_for(lock, kTimeout, [this] { return !idle_.empty(); });
        ++lent_;
        if (!idle_.empty()) {
            auto connection = std::move(idle_.back());
            idle_.pop_back();
            return connection;
        }
        beside = beside_;
    }
    try {
        return std::make_unique<SqliteConnection>(file_, SqliteConnection::Use::Read, beside);
    } catch (...) {
        const std::lock_guard lock(mutex_);
        --lent_;
        throw;
    }
}

void SqlitePool::Give(std::unique_ptr<SqliteConnection> connection) {
    {
        const std::lock_guard lock(mutex_);
        --lent_;
        const bool sees_all = connection->Beside() == beside_;  // not when it was lent before Attach
        if (sees_all && idle_.size() < enough_) idle_.push_back(std::move(connection));
    }
    returned_.notify_one();
}

}  // namespace storage
