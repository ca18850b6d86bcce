#include <poll.h>

#include "nodes/sql/sql_server_driver.h"
#include "scripts/processes/worker_process.h"

namespace nodes::sql {
namespace {

// The driver buffers a whole value before it returns it, and the rows that are allowed pass through several forms.
constexpr std::int64_t kMaxMemory = std::int64_t(512) << 20;

// The server's side of the driver's process.
class SqlServer final : public Connection {
public:
    SqlServer(const Account& account, const Limits& limits) { Ask(json::ToValue(account), limits); }

    StatementResult Run(const Statement& statement, const Limits& limits) override {
        driver::Answer answer = Ask(json::ToValue(driver::Question{statement.text, statement.values}), limits);
        StatementResult result{.rows = std::nullopt, .changes = answer.changes};
        if (answer.rows.is_array()) result.rows = std::move(answer.rows.get_array());
        return result;
    }

    // SQL Server ends the work of a connection that is closed.
    std::string CancelStatement() const override { return {}; }

private:
    driver::Answer Ask(const json::Value& question, const Limits& limits) {
        const int line = driver_.Socket();
        limits.Check(line);
        driver_.Send(json::Text(question));
        if (limits.Wait(line, POLLIN) == 0) limits.Check(line);
        const auto text = driver_.Receive();
        if (!text) {
            if (driver_.ExceededMemory()) throw Limits::TooMuch();
            Fail("the driver for SQL Server has broken down over the database's answer");
        }
        auto answer = json::To<driver::Answer>(json::Parse(*text));
        if (answer.nobodyThere) base::ThrowInternal(answer.error, NobodyThere());
        if (!answer.error.empty()) Fail(std::move(answer.error));
        return answer;
    }

    scripts::WorkerProcess driver_{driver::kArgument, kMaxMemory};
};

}  // namespace

std::unique_ptr<Connection> ConnectSqlServer(const Account& account, const Limits& limits) {
    return std::make_unique<SqlServer>(account, limits);
}

}  // namespace nodes::sql
