#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "accounts/credentials/credential_kinds.h"
#include "nodes/sql/sql_limits.h"
#include "nodes/sql/sql_statement.h"

// Databases of other people, each with its own client library.
namespace nodes::sql {

struct Changes {
    std::int64_t lastInsertId = 0;
    std::int64_t rowAffected = 0;
};
BOOST_DESCRIBE_STRUCT(Changes, (), (lastInsertId, rowAffected))

// Rows as they come in: every value as the text that the database gives, null as "".
class Rows {
public:
    Rows() = default;
    explicit Rows(json::Array rows) : rows_(std::move(rows)) {}

    void Name(std::string column) { columns_.push_back(std::move(column)); }
    // These throw Abandoned when the rows take too much memory.
    void Begin();
    void Add(std::string_view value);
    json::Array Take() { return std::move(rows_); }

private:
    void Count(std::size_t bytes);

    std::vector<std::string> columns_;
    std::size_t column_ = 0;
    std::size_t bytes_ = 0;
    json::Array rows_;
};

// One connection, for one statement. Everything throws Error in the database's own words, or Abandoned.
class Connection {
public:
    virtual ~Connection() = default;
    // Reads the answer to its end, where a failure may still come. Its first table goes into `rows`, unless null.
    virtual Changes Run(const Statement& statement, const Limits& limits, Rows* rows) = 0;
    // The statement that ends this connection's work when another one sends it; "" when none is needed.
    virtual std::string Withdrawal() const = 0;
};

std::unique_ptr<Connection> ConnectMysql(const accounts::Database& account, const Limits& limits);
std::unique_ptr<Connection> ConnectPostgres(const accounts::Database& account, const Limits& limits);
std::unique_ptr<Connection> ConnectSqlServer(const accounts::Database& account, const Limits& limits);

[[noreturn]] void Fail(std::string words);
// With values in a statement, the reason for a syntax error may be that one stands where none can.
[[noreturn]] void Fail(std::string words, bool is_syntax, const Statement& statement);

}  // namespace nodes::sql
