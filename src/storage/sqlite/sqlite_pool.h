#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "storage/sqlite/sqlite_connection.h"

namespace storage {

// Read connections, opened when they are first needed and lent to one thread at a time.
class SqlitePool {
public:
    explicit SqlitePool(std::string file);

    // From now on the tables of this file can be read, too.
    void Attach(const std::string& beside);

    class PooledConnection {
    public:
        explicit PooledConnection(SqlitePool& pool) : pool_(pool), connection_(pool.Take()) {}
        ~PooledConnection() { pool_.Give(std::move(connection_)); }
        PooledConnection(const PooledConnection&) = delete;
        SqliteConnection& operator*() { return *connection_; }
        SqliteConnection* operator->() { return connection_.get(); }

    private:
        SqlitePool& pool_;
        std::unique_ptr<SqliteConnection> connection_;
    };

private:
    std::unique_ptr<SqliteConnection> Take();
    void Give(std::unique_ptr<SqliteConnection> connection);

    const std::string file_;
    const std::size_t enough_;
    std::mutex mutex_;
    std::string beside_;
    std::condition_variable returned_;
    std::vector<std::unique_ptr<SqliteConnection>> idle_;
    std::size_t lent_ = 0;
};

}  // namespace storage
