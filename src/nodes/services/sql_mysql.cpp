/*
 * Runs one statement on a MySQL server through its C client library. The constructor connects;
 * Query and Change then register a stop callback, send the statement and read its result to the
 * end. All steps share handle_ and the deadline end_, which Send sets. Failed calls go to Refused,
 * which tells a timeout or a stop from the server's own errors.
 */
#include <errmsg.h>
#include <fmt/format.h>
#include <mysql.h>
#include <mysqld_error.h>
#include <sys/socket.h>

#include "nodes/services/sql_connection.h"

namespace nodes::sql {
namespace {

using Clock = std::chrono::steady_clock;

// A text that no value can leave.
std::string Literal(std::string_view text) {
    // "a'b" becomes _utf8mb4 X'612762'. Only hex digits stand between the quotes, so neither a
    // quote nor a backslash in the text can end the literal.
    std::string literal = "_utf8mb4 X'";
    // Without the cast, a byte such as 0xe9 would be negative where char is signed, and come out
    // as "-17".
    for (const char c : text) fmt::format_to(std::back_inserter(literal), "{:02x}", static_cast<unsigned char>(c));
    return literal + "'";
}

class Mysql final : public Connection {
public:
    explicit Mysql(const Access& access) : access_(access) {
        // The static makes this happen once for the process, even when several threads connect
        // first at the same time.
        static const int started = mysql_library_init(0, nullptr, nullptr);
        if (started != 0 || !(handle_ = mysql_init(nullptr))) throw std::bad_alloc();
        const accounts::Database& account = access.account;
        const unsigned protocol = MYSQL_PROTOCOL_TCP;  // never this machine's own socket, whatever the host's name
        const auto connect = static_cast<unsigned>(account.connectTimeout);
        const auto answer = static_cast<unsigned>(access.timeout.count());
        const unsigned no = 0;
        // The options only count when they are set before mysql_real_connect.
        mysql_options(handle_, MYSQL_OPT_PROTOCOL, &protocol);
        mysql_options(handle_, MYSQL_OPT_CONNECT_TIMEOUT, &connect);
        // This bounds single reads from the network; a server that keeps sending slowly is caught
        // by end_ instead.
        mysql_options(handle_, MYSQL_OPT_READ_TIMEOUT, &answer);
        mysql_options(handle_, MYSQL_OPT_WRITE_TIMEOUT, &answer);
        mysql_options(handle_, MYSQL_OPT_LOCAL_INFILE, &no);  // else the server may ask for our files
        mysql_options(handle_, MYSQL_SET_CHARSET_NAME, account.charset.empty() ? "utf8mb4" : account.charset.c_str());
        if (mysql_real_connect(handle_, account.host.c_str(), account.user.c_str(), account.password.c_str(),
                               account.database.c_str(), static_cast<unsigned>(account.port), nullptr, 0))
            return;
        // Copied before the close, which frees the text. The close is needed here because no
        // destructor runs when a constructor throws.
        const std::string words = mysql_error(handle_);
        mysql_close(handle_);
        throw base::Error(base::codes::kInternal, words);
    }
    ~Mysql() override { mysql_close(handle_); }

    json::Array Query(const Statement& statement) override {
        // A stop calls CutOff from the stopping thread, which wakes a read that is blocked in this
        // one. If the run was stopped already, it is called right here.
        const std::stop_callback stop(access_.stop, [this] { CutOff(); });
        Send(statement);
        Rows rows;
        Read(statement, &rows);
        return rows.Take();
    }

    Changes Change(const Statement& statement) override {
        const std::stop_callback stop(access_.stop, [this] { CutOff(); });
        Send(statement);
        // Taken before Read goes on with the connection. The last command sent is the statement
        // itself or its "execute", so the numbers belong to it.
        Changes changes{.lastInsertId = static_cast<std::int64_t>(mysql_insert_id(handle_)),
                        .rowAffected = static_cast<std::int64_t>(mysql_affected_rows(handle_))};
        Read(statement, nullptr);
        return changes;
    }

private:
    // Values are bound by the server's own statements: unlike the client's, these give every value back as text.
    void Send(const Statement& statement) {
        // One deadline for everything that follows, including all three commands of a statement
        // with values.
        end_ = Clock::now() + access_.timeout;
        if (statement.values.empty()) return Run(statement.text, statement);
        // For one value "5" the commands are: set @quenrift to the statement and @quenrift0 to
        // X'35', prepare quenrift from @quenrift, execute quenrift using @quenrift0. These names
        // belong to the session and end with the connection.
        std::string values = "set @quenrift=" + Literal(statement.text);
        std::string names;
        for (std::size_t at = 0; at < statement.values.size(); ++at) {
            values += fmt::format(",@quenrift{}={}", at, Literal(statement.values[at]));
            names += fmt::format("{}@quenrift{}", at == 0 ? "" : ",", at);
        }
        Run(values, statement);
        Run("prepare quenrift from @quenrift", statement);
        Run("execute quenrift using " + names, statement);
    }

    void Run(const std::string& text, const Statement& statement) {
        if (mysql_real_query(handle_, text.data(), text.size()) != 0) Refused(statement);
    }

    // Also what nobody wants to see must be read to its end.
    void Read(const Statement& statement, Rows* rows) {
        // Rows are fetched one at a time, not stored by the library first, so the limit in Rows
        // takes effect while they arrive. Null means either an error or a statement without rows;
        // the error number tells which.
        MYSQL_RES* const found = mysql_use_result(handle_);
        if (!found) {
            if (mysql_errno(handle_) != 0) Refused(statement);
            return;
        }
        const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES*)> owner(found, mysql_free_result);
        const unsigned columns = mysql_num_fields(found);
        for (unsigned column = 0; rows && column < columns; ++column)
            rows->Name(mysql_fetch_field_direct(found, column)->name);
        while (const MYSQL_ROW row = mysql_fetch_row(found)) {
            if (Clock::now() > end_) {
                // Freeing an unfinished result reads the rows that are left. With the connection
                // shut down first, the exception doesn't have to wait for them.
                CutOff();
                FailLate(access_);
            }
            if (!rows) continue;
            // The lengths are needed because a value may contain zero bytes.
            const unsigned long* const lengths = mysql_fetch_lengths(found);
            rows->Begin();
            for (unsigned column = 0; column < columns; ++column)
                rows->Add(row[column] ? std::string_view(row[column], lengths[column]) : std::string_view());
        }
        // A null row also ends the loop when the connection fails midway, so the rows count as
        // complete only without an error.
        if (mysql_errno(handle_) != 0) Refused(statement);
    }

    [[noreturn]] void Refused(const Statement& statement) {
        const unsigned code = mysql_errno(handle_);
        // A stop or a timeout shows up as a lost connection. One lost before the deadline, without
        // a stop, is reported in the library's words.
        if (access_.stop.stop_requested() || (code == CR_SERVER_LOST && Clock::now() >= end_)) FailLate(access_);
        Fail(mysql_error(handle_), code == ER_PARSE_ERROR, statement);
    }

    // Whoever reads from the server then finds the connection closed.
    void CutOff() { ::shutdown(mysql_get_socket(handle_), SHUT_RDWR); }

    // A copy, so the caller's Access needn't outlive the connection.
    const Access access_;
    MYSQL* handle_ = nullptr;
    Clock::time_point end_;
};

}  // namespace

std::unique_ptr<Connection> ConnectMysql(const Access& access) { return std::make_unique<Mysql>(access); }

}  // namespace nodes::sql
