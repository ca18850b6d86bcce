#include <errmsg.h>
#include <fmt/format.h>
#include <mysql.h>
#include <mysqld_error.h>
#include <poll.h>
#include <sys/socket.h>

#include "http/client/client.h"
#include "nodes/sql/sql_connection.h"

namespace nodes::sql {
namespace {

class Mysql final : public Connection {
public:
    Mysql(const Account& account, const Limits& limits) : limits_(limits) {
        static const int started = mysql_library_init(0, nullptr, nullptr);
        if (started == 0) handle_.reset(mysql_init(nullptr));
        if (!handle_ || mysql_options(Handle(), MYSQL_OPT_NONBLOCK, nullptr) != 0) throw std::bad_alloc();
        const unsigned protocol = MYSQL_PROTOCOL_TCP;  // never this machine's own socket, whatever the host's name
        const std::size_t longest_row = http::kMaxAnswerBytes;
        const unsigned no = 0;
        mysql_options(Handle(), MYSQL_OPT_PROTOCOL, &protocol);
        mysql_options(Handle(), MYSQL_OPT_MAX_ALLOWED_PACKET, &longest_row);
        mysql_options(Handle(), MYSQL_OPT_LOCAL_INFILE, &no);  // else the server may ask for our files
        mysql_options(Handle(), MYSQL_SET_CHARSET_NAME, account.charset.empty() ? "utf8mb4" : account.charset.c_str());
        if (!Await(mysql_real_connect_start, mysql_real_connect_cont, Handle(), account.host.c_str(),
                   account.user.c_str(), account.password.c_str(), account.database.c_str(),
                   static_cast<unsigned>(account.port), nullptr, 0))
            Refused({});
        id_ = mysql_thread_id(Handle());
    }

    StatementResult Run(const Statement& statement, const Limits& limits) override {
        limits_ = limits;
        Send(statement);
        Changes changes{.lastInsertId = static_cast<std::int64_t>(mysql_insert_id(Handle()))};
        Rows rows;
        changes.rowAffected = Read(statement, &rows);
        // A procedure answers for each of its statements.
        while (mysql_more_results(Handle())) {
            if (Await(mysql_next_result_start, mysql_next_result_cont, Handle()) > 0) Refused(statement);
            Read(statement, nullptr);
        }
        return {rows.Take(), changes};
    }

    std::string CancelStatement() const override { return fmt::format("kill {}", id_); }

private:
    // Values are bound by the server's own statements: unlike the client's, these give every value back as text.
    void Send(const Statement& statement) {
        if (statement.values.empty()) return Ask(statement.text, statement);
        std::string values = "set @quenrift=" + Literal(statement.text);
        std::string names;
        for (std::size_t at = 0; at < statement.values.size(); ++at) {
            values += fmt::format(",@quenrift{}={}", at, Literal(statement.values[at]));
            names += fmt::format("{}@quenrift{}", at == 0 ? "" : ",", at);
        }
        Ask(values, statement);
        Ask("prepare quenrift from @quenrift", statement);
        Ask("execute quenrift using " + names, statement);
    }

    // A string literal that no value can break out of. It is read in the same character set as one that the author
    // wrote.
    std::string Literal(std::string_view text) const {
        std::string literal = fmt::format("_{} X'", mysql_character_set_name(Handle()));
        for (const char c : text) fmt::format_to(std::back_inserter(literal), "{:02x}", static_cast<unsigned char>(c));
        return literal + "'";
    }

    void Ask(const std::string& text, const Statement& statement) {
        limits_.Check(Socket());
        if (Await(mysql_real_query_start, mysql_real_query_cont, Handle(), text.data(), text.size()) != 0)
            Refused(statement);
    }

    // One answer. Returns the number of rows that it has changed or given.
    std::int64_t Read(const Statement& statement, Rows* rows) {
        if (mysql_field_count(Handle()) == 0) return static_cast<std::int64_t>(mysql_affected_rows(Handle()));
        const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES*)> table(mysql_use_result(Handle()), mysql_free_result);
        if (!table) Refused(statement);
        try {
            const unsigned columns = mysql_num_fields(table.get());
            std::vector<std::string> names;
            for (unsigned column = 0; column < columns; ++column)
                names.emplace_back(mysql_fetch_field_direct(table.get(), column)->name);
            if (rows) rows->Name(std::move(names));
            while (const MYSQL_ROW row = Await(mysql_fetch_row_start, mysql_fetch_row_cont, table.get())) {
                limits_.Check(Socket());
                if (!rows) continue;
                const unsigned long* const lengths = mysql_fetch_lengths(table.get());
                rows->Begin();
                for (unsigned column = 0; column < columns; ++column)
                    rows->Add(row[column] ? std::string_view(row[column], lengths[column]) : std::string_view());
            }
        } catch (...) {
            CutOff();  // the table would be read to its end before it is freed
            throw;
        }
        if (mysql_errno(Handle()) != 0) Refused(statement);
        return static_cast<std::int64_t>(mysql_num_rows(table.get()));
    }

    // Calls the non-blocking form of a library function. Such a call can't be abandoned halfway, so at a limit the
    // connection is cut to make it fail.
    template <class Result, class Subject, class... Parameters>
    Result Await(int (*start)(Result*, Subject*, Parameters...), int (*go_on)(Result*, Subject*, int), Subject* subject,
                 std::type_identity_t<Parameters>... arguments) {
        Result result{};
        for (int wanted = start(&result, subject, arguments...); wanted != 0;) {
            const int events = (wanted & MYSQL_WAIT_READ ? POLLIN : 0) | (wanted & MYSQL_WAIT_WRITE ? POLLOUT : 0);
            if (limits_.Wait(Socket(), events) == 0) {
                if (!passed_) passed_ = limits_.Passed(Socket());
                CutOff();
            }
            wanted = go_on(&result, subject, wanted & (MYSQL_WAIT_READ | MYSQL_WAIT_WRITE));
        }
        return result;
    }

    [[noreturn]] void Refused(const Statement& statement) const {
        if (passed_) throw *passed_;
        const unsigned code = mysql_errno(Handle());
        if (code == CR_NET_PACKET_TOO_LARGE) throw Limits::TooMuch();
        if (code == CR_CONNECTION_ERROR || code == CR_CONN_HOST_ERROR || code == CR_UNKNOWN_HOST)
            base::ThrowInternal(mysql_error(Handle()), NobodyThere());
        Fail(mysql_error(Handle()), code == ER_PARSE_ERROR, statement);
    }

    void CutOff() const { ::shutdown(Socket(), SHUT_RDWR); }
    int Socket() const { return mysql_get_socket(Handle()); }
    MYSQL* Handle() const { return handle_.get(); }

    std::unique_ptr<MYSQL, void (*)(MYSQL*)> handle_{nullptr, mysql_close};
    unsigned long id_ = 0;
    Limits limits_;
    std::optional<Abandoned> passed_;  // why the connection was cut
};

}  // namespace

std::unique_ptr<Connection> ConnectMysql(const Account& account, const Limits& limits) {
    return std::make_unique<Mysql>(account, limits);
}

}  // namespace nodes::sql
