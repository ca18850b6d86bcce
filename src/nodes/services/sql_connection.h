#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "accounts/credential_kinds.h"
#include "nodes/services/sql_statement.h"

// Databases of other people, each with its own client library.
namespace nodes::sql {

struct Access {
    accounts::Database account;
    std::chrono::seconds timeout{10};  // for one statement
    std::stop_token stop;
};

struct Changes {
    std::int64_t lastInsertId = 0;
    std::int64_t rowAffected = 0;
};
BOOST_DESCRIBE_STRUCT(Changes, (), (lastInsertId, rowAffected))

// Rows as they come in: every value as the text that the database gives, null as "".
class Rows {
public:
    void Name(std::string column) { columns_.push_back(std::move(column)); }
    // Throws Error when they take too much memory.
    void Begin();
    void Add(std::string_view value);
    json::Array Take() { return std::move(rows_); }

private:
    std::vector<std::string> columns_;
    std::size_t column_ = 0;
    std::size_t bytes_ = 0;
    json::Array rows_;
};

// One connection, for one statement. Everything throws Error in the database's own words.
class Connection {
public:
    virtual ~Connection() = default;
    virtual json::Array Query(const Statement& statement) = 0;
    virtual Changes Change(const Statement& statement) = 0;
};

std::unique_ptr<Connection> ConnectMysql(const Access& access);
std::unique_ptr<Connection> ConnectPostgres(const Access& access);
std::unique_ptr<Connection> ConnectSqlServer(const Access& access);

// A statement was refused. With values in it, the reason may be that one stands where none can.
[[noreturn]] void Fail(std::string words, bool is_syntax, const Statement& statement);
// No answer came, or the run was stopped.
[[noreturn]] void FailLate(const Access& access);

}  // namespace nodes::sql
