#include "storage/mysql/mysql_pool.h"

namespace storage {
namespace {

using Clock = std::chrono::steady_clock;

// Shorter than the time after which the server ends an idle connection.
constexpr std::chrono::seconds kLifetime(3595);
constexpr std::chrono::seconds kTimeout(30);
constexpr std::chrono::milliseconds kNextTry(100);

}  // namespace

std::unique_ptr<MysqlConnection> MysqlPool::Take() {
    const auto deadline = Clock::now() + kTimeout;
    std::unique_lock lock(mutex_);
    while (true) {
        if (auto connection = TakeIdle()) return connection;
        if (lent_ < max_) {
            ++lent_;
            lock.unlock();
            try {
                return std::make_unique<MysqlConnection>(address_, use_);
            } catch (const TooManyConnections&) {
                lock.lock();
                --lent_;
                if (Clock::now() > deadline) throw;
            } catch (...) {
                lock.lock();
                --lent_;
                throw;
            }
        } else if (Clock::now() > deadline) {
            throw Unavailable("all connections are busy");
        }
        returned_.wait_for(lock, kNextTry);
    }
}

std::unique_ptr<MysqlConnection> MysqlPool::TakeIdle() {
    while (!idle_.empty()) {
        auto connection = std::move(idle_.back());
        idle_.pop_back();
        if (Clock::now() - connection->OpenedAt() > kLifetime) continue;
        ++lent_;
        return connection;
    }
    return nullptr;
}

void MysqlPool::Give(std::unique_ptr<MysqlConnection> connection) {
    std::vector<std::unique_ptr<MysqlConnection>> dropped;
    {
        const std::lock_guard lock(mutex_);
        --lent_;
        // When one is broken, the server was most likely restarted, and the idle ones are broken too.
        if (connection->IsBroken()) dropped.swap(idle_);
        else idle_.push_back(std::move(connection));
    }
    returned_.notify_one();
}

}  // namespace storage
