#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "storage/mysql/mysql_connection.h"

namespace storage {

// Connections to one server, opened when they are first needed and lent to one thread at a time.
class MysqlPool {
public:
    MysqlPool(MysqlAddress address, MysqlConnection::Use use, std::size_t max)
        : address_(std::move(address)), use_(use), max_(max) {}

    class Loan {
    public:
        explicit Loan(MysqlPool& pool) : pool_(pool), connection_(pool.Take()) {}
        ~Loan() { pool_.Give(std::move(connection_)); }
        Loan(const Loan&) = delete;
        MysqlConnection& operator*() { return *connection_; }
        MysqlConnection* operator->() { return connection_.get(); }

    private:
        MysqlPool& pool_;
        std::unique_ptr<MysqlConnection> connection_;
    };

private:
    std::unique_ptr<MysqlConnection> Take();
    std::unique_ptr<MysqlConnection> TakeIdle();
    void Give(std::unique_ptr<MysqlConnection> connection);

    const MysqlAddress address_;
    const MysqlConnection::Use use_;
    const std::size_t max_;
    std::mutex mutex_;
    std::condition_variable returned_;
    std::vector<std::unique_ptr<MysqlConnection>> idle_;
    std::size_t lent_ = 0;
};

}  // namespace storage
