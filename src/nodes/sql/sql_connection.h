#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "nodes/sql/sql_limits.h"
#include "nodes/sql/sql_statement.h"

// Connections to users' own databases, each through its own client library.
namespace nodes::sql {

// The parameters of a credential for a database.
struct Account {
    std::string host;
    std::int64_t port = 0;
    std::string user;
    std::string password;
    std::string database;
    std::int64_t connectTimeout = 0;  // seconds
    std::int64_t readTimeout = 0;
    std::string charset;

    static constexpr json::KeyName kJsonNames[] = {{"connectTimeout", "connect-timeout"},
                                                   {"readTimeout", "read-timeout"}};
};
BOOST_DESCRIBE_STRUCT(Account, (), (host, port, user, password, database, connectTimeout, readTimeout, charset))

struct Changes {
    std::int64_t lastInsertId = 0;
    std::int64_t rowAffected = 0;
};
BOOST_DESCRIBE_STRUCT(Changes, (), (lastInsertId, rowAffected))

// Rows as they come in: every value as the text that the database gives, null as "".
class Rows {
public:
    // Of columns with the same name the first keeps it, and the others get a number: "id", "id_2".
    void Name(std::vector<std::string> columns);
    // These throw Abandoned when the rows take too much memory.
    void Begin();
    void Add(std::string_view value);
    // Nothing when no column was named.
    std::optional<json::Array> Take() { return columns_.empty() ? std::nullopt : std::optional(std::move(rows_)); }

private:
    void Count(std::size_t bytes);

    std::vector<std::string> columns_;
    std::size_t column_ = 0;
    std::size_t bytes_ = 0;
    json::Array rows_;
};

struct StatementResult {
    // The first table that it holds, nothing when it holds none: a procedure may give several.
    std::optional<json::Array> rows;
    Changes changes;
};

// One connection, for one statement. Everything throws Error with the database's own message, or Abandoned.
class Connection {
public:
    virtual ~Connection() = default;
    // Reads the whole response, since an error may come last.
    virtual StatementResult Run(const Statement& statement, const Limits& limits) = 0;
    // The statement that cancels this connection's work when sent on another connection; "" when none is needed.
    virtual std::string CancelStatement() const = 0;
};

std::unique_ptr<Connection> ConnectMysql(const Account& account, const Limits& limits);
std::unique_ptr<Connection> ConnectPostgres(const Account& account, const Limits& limits);
std::unique_ptr<Connection> ConnectSqlServer(const Account& account, const Limits& limits);

[[noreturn]] void Fail(std::string words);
// For a syntax error in a statement with bound values, the cause may be a value in a position that takes none.
[[noreturn]] void Fail(std::string words, bool is_syntax, const Statement& statement);

}  // namespace nodes::sql
