#include "storage/mysql/mysql_pool.h"

#include <algorithm>

namespace storage {
namespace {

using Clock = std::chrono::steady_clock;

// Shorter than the time after which the server ends an idle connection.
constexpr std::chrono::seconds kMaxIdle(7);
constexpr std::chrono::seconds kTimeout(30);
constexpr std::chrono::milliseconds kNextTry(100);
// An attempt to connect that fails later than this was not refused but left unanswered.
constexpr std::chrono::seconds kSilence(2);

}  // namespace

std::unique_ptr<MysqlConnection> MysqlPool::Take() {
    const auto deadline = Clock::now() + kTimeout;
    std::unique_lock lock(mutex_);
    while (true) {
        if (auto connection = TakeIdle()) return connection;
        if (lent_ < max_) {
            try {
                return Connect(lock);
            } catch (const TooManyConnections&) {
                if (Clock::now() > deadline) throw;
            }
        } else if (Clock::now() > deadline) {
            throw Unavailable("all connections are busy");
        }
        returned_.wait_for(lock, kNextTry);
    }
}

// Releases the lock while it waits for the server.
std::unique_ptr<MysqlConnection> MysqlPool::Connect(std::unique_lock<std::mutex>& lock) {
    if (is_silent_ && connecting_ > 0) throw Unavailable("the server doesn't answer");
    ++lent_;
    ++connecting_;
    lock.unlock();
    const auto began = Clock::now();
    try {
        auto connection = std::make_unique<MysqlConnection>(address_, use_);
        lock.lock();
        --connecting_;
        is_silent_ = false;
        return connection;
    } catch (...) {
        lock.lock();
        --connecting_;
        --lent_;
        is_silent_ = Clock::now() - began > kSilence;
        throw;
    }
}

std::unique_ptr<MysqlConnection> MysqlPool::TakeIdle() {
    if (idle_.empty() || Clock::now() - idle_.back().since > kMaxIdle) return nullptr;
    auto connection = std::move(idle_.back().connection);
    idle_.pop_back();
    ++lent_;
    return connection;
}

void MysqlPool::DropIdle() {
    std::vector<Idle> dropped;
    const std::lock_guard lock(mutex_);
    const auto kept =
        std::ranges::find_if(idle_, [](const Idle& idle) { return Clock::now() - idle.since <= kMaxIdle; });
    dropped.assign(std::move_iterator(idle_.begin()), std::move_iterator(kept));
    idle_.erase(idle_.begin(), kept);
}

void MysqlPool::Give(std::unique_ptr<MysqlConnection> connection) {
    std::vector<Idle> dropped;
    {
        const std::lock_guard lock(mutex_);
        --lent_;
        // When one is broken, the server was most likely restarted, and the idle ones are broken too.
        if (connection->IsBroken()) dropped.swap(idle_);
        else idle_.push_back({std::move(connection), Clock::now()});
    }
    returned_.notify_one();
}

}  // namespace storage
