#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "storage/mysql/mysql_connection.h"

namespace storage {

// Connections to one server, opened when they are first needed and lent to one thread at a time. While the server
// doesn't answer, one thread waits for it and the others fail at once: else an unreachable shard would soon hold all
// the threads that the other databases need.
class MysqlPool {
public:
    MysqlPool(MysqlAddress address, MysqlConnection::Use use, std::size_t max)
        : address_(std::move(address)), use_(use), max_(max) {}

    class PooledConnection {
    public:
        explicit PooledConnection(MysqlPool& pool) : pool_(pool), connection_(pool.Take()) {}
        ~PooledConnection() { pool_.Give(std::move(connection_)); }
        PooledConnection(const PooledConnection&) = delete;
        MysqlConnection& operator*() { return *connection_; }
        MysqlConnection* operator->() { return connection_.get(); }

    private:
        MysqlPool& pool_;
        std::unique_ptr<MysqlConnection> connection_;
    };

    // Closes those that the server would soon end, with a warning in its log for each.
    void DropIdle();

private:
    struct Idle {
        std::unique_ptr<MysqlConnection> connection;
        std::chrono::steady_clock::time_point since;
    };

    std::unique_ptr<MysqlConnection> Take();
    std::unique_ptr<MysqlConnection> TakeIdle();
    std::unique_ptr<MysqlConnection> Connect(std::unique_lock<std::mutex>& lock);
    void Give(std::unique_ptr<MysqlConnection> connection);

    const MysqlAddress address_;
    const MysqlConnection::Use use_;
    const std::size_t max_;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::vector<Idle> idle_;  // the oldest first
    std::size_t lent_ = 0;
    std::size_t connecting_ = 0;
    bool is_silent_ = false;  // the last attempt to connect got no answer
};

}  // namespace storage
