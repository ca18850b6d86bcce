/*
 * Runs statements on PostgreSQL through libpq's non-blocking calls, with the waits on the socket
 * held to the limits. The constructor logs in step by step. Run sends the text and its values,
 * reads the results row by row and, when the database can't infer a value's type, names that type
 * and tries again. The results of one attempt must be taken to the end before the next is sent.
 * Login and statement bring limits of their own, kept in one field that Run replaces.
 */
#include <fmt/format.h>
#include <libpq-fe.h>
#include <poll.h>
#include <re2/re2.h>

#include <charconv>

#include "base/text/values.h"
#include "nodes/sql/sql_connection.h"

namespace nodes::sql {
namespace {

using Result = std::unique_ptr<PGresult, void (*)(PGresult*)>;

constexpr Oid kText = 25;

std::string_view Field(const Result& failure, int field) {
    // libpq gives null for a field that the error lacks. The view points into the result and lasts
    // no longer than it.
    const char* const text = PQresultErrorField(failure.get(), field);
    return text ? text : "";
}

// A value gets its type from its place. Where any type may stand, as in concat($1), the database refuses the statement
// before it begins. Such a value is a text, as one in quotes would be. Returns whether that was the failure.
bool NameMissingType(const Result& failure, std::vector<Oid>& types) {
    static const re2::RE2 kPlace(R"(\$(\d+))");
    std::size_t place = 0;
    if (Field(failure, PG_DIAG_SQLSTATE) != "42P18" || !Field(failure, PG_DIAG_CONTEXT).empty() ||
        !re2::RE2::PartialMatch(Field(failure, PG_DIAG_MESSAGE_PRIMARY), kPlace, &place))
        return false;
    // "$2" sets the second type. A type that is already a text gives false, so each retry fixes
    // one more value and the loop in Run comes to an end.
    return place >= 1 && place <= types.size() && std::exchange(types[place - 1], kText) != kText;
}

class Postgres final : public Connection {
public:
    Postgres(const Account& account, const Limits& limits) : limits_(limits) {
        // Such a "host" is a socket of this machine, where the server itself may have an account, or a list with one.
        if (account.host.find_first_of("/@,") != std::string::npos || account.host.starts_with('\0'))
            Fail("the host must be a name or an address");
        const std::string port = std::to_string(account.port);
        const std::pair<const char*, const char*> options[] = {
            {"host", account.host.c_str()},
            {"port", port.c_str()},
            {"user", account.user.c_str()},
            {"password", account.password.c_str()},
            {"dbname", account.database.c_str()},
            {"client_encoding", "UTF8"},
            {"passfile", "/dev/null/none"},  // the passwords of the server's own account are not the author's
            {"gssencmode", "disable"},
            {"application_name", "quenrift"},
            {nullptr, nullptr},
        };
        std::vector<const char*> names;
        std::vector<const char*> values;
        for (const auto& [name, value] : options) {
            names.push_back(name);
            values.push_back(value);
        }
        // With 0 the database name is taken as it is; otherwise a name with "=" in it could bring
        // connection options of its own.
        handle_.reset(PQconnectStartParams(names.data(), values.data(), 0));
        if (!handle_) throw std::bad_alloc();
        PQsetNoticeProcessor(
            Handle(), [](void*, const char*) {}, nullptr);  // notices would be printed to the terminal
        // Remembers how far the login got. A failure while it is still at the start means that
        // nobody took the connection; a later one, such as a wrong password, is reported in its
        // own words.
        auto reached = CONNECTION_STARTED;
        // libpq wants the caller to begin as if the last poll had asked to wait for writing.
        for (auto state = PGRES_POLLING_WRITING; state != PGRES_POLLING_OK; state = PQconnectPoll(Handle())) {
            if (PQstatus(Handle()) == CONNECTION_BAD && reached == CONNECTION_STARTED)
                base::ThrowInternal(Words(), NobodyThere());
            if (PQstatus(Handle()) == CONNECTION_BAD) Broken();
            reached = PQstatus(Handle());
            Wait(state == PGRES_POLLING_READING ? POLLIN : POLLOUT);
        }
        PQsetnonblocking(Handle(), 1);
        id_ = PQbackendPID(Handle());
    }

    StatementResult Run(const Statement& statement, const Limits& limits) override {
        limits_ = limits;
        // Type 0 leaves the choice to the database. Two values without a type, as in concat($1,
        // $2), may take three attempts, each with rows and counters of its own.
        for (std::vector<Oid> types(statement.values.size());;) {
            Send(statement, types);
            Rows rows;
            Changes changes;
            const Result failure = Read(rows, changes);
            if (!failure) return {rows.Take(), changes};
            if (!NameMissingType(failure, types))
                Fail(std::string(base::Trim(PQresultErrorMessage(failure.get()))),
                     Field(failure, PG_DIAG_SQLSTATE) == "42601", statement);
            while (Next()) continue;
        }
    }

    // The library's own cancel call has no timeout. Behind a connection pooler the process id may be another client's.
    std::string CancelStatement() const override {
        // The name has to match the one set at login. If the process is gone or belongs to another
        // program, no row is found and nothing is canceled.
        return fmt::format(
            "select pg_cancel_backend(pid) from pg_stat_activity where pid={} and application_name='quenrift'", id_);
    }

private:
    void Send(const Statement& statement, const std::vector<Oid>& types) {
        // libpq takes C strings, so a value of "a", a zero byte and "b" would arrive as "a".
        bool has_zero = statement.text.find('\0') != std::string::npos;
        std::vector<const char*> values;
        for (const std::string& value : statement.values) {
            has_zero = has_zero || value.find('\0') != value.npos;
            values.push_back(value.c_str());
        }
        if (has_zero) Fail("PostgreSQL takes no text with a zero byte");
        limits_.Check(PQsocket(Handle()));
        if (PQsendQueryParams(Handle(), statement.text.c_str(), static_cast<int>(values.size()), types.data(),
                              values.data(), nullptr, nullptr, 0) == 0)
            Broken();
        PQsetSingleRowMode(Handle());  // so that too many rows are noticed in time
        while (PQflush(Handle()) > 0) Receive(POLLIN | POLLOUT);
    }

    // Returns the database's error, null when there is none.
    Result Read(Rows& rows, Changes& changes) {
        // In single row mode each row is a result of its own, followed by one without rows that
        // carries the count. The columns are therefore named only at the first.
        for (bool is_first = true;; is_first = false) {
            Result result = Next();
            if (!result) return result;
            const auto status = PQresultStatus(result.get());
            if (status == PGRES_FATAL_ERROR || status == PGRES_BAD_RESPONSE) return result;
            if (status == PGRES_COPY_IN || status == PGRES_COPY_OUT || status == PGRES_COPY_BOTH)
                Fail("this node can't copy data from or to a file");
            const std::string_view count = PQcmdTuples(result.get());
            // The result of a single row has no count, and parsing its empty text keeps the old
            // number.
            std::from_chars(count.data(), count.data() + count.size(), changes.rowAffected);
            const int columns = PQnfields(result.get());
            if (is_first) {
                std::vector<std::string> names;
                for (int column = 0; column < columns; ++column) names.emplace_back(PQfname(result.get(), column));
                rows.Name(std::move(names));
            }
            for (int row = 0; row < PQntuples(result.get()); ++row) {
                rows.Begin();
                for (int column = 0; column < columns; ++column)
                    rows.Add({PQgetvalue(result.get(), row, column),
                              static_cast<std::size_t>(PQgetlength(result.get(), row, column))});
            }
        }
    }

    // Null after the last one.
    Result Next() {
        while (PQisBusy(Handle())) Receive(POLLIN);
        // PQgetResult would block, outside the limits, if the connection were still busy.
        return {PQgetResult(Handle()), PQclear};
    }

    // Send reads here too while it still has data to write, since the server may stop taking input
    // until its own output is read.
    void Receive(int events) {
        Wait(events);
        if (PQconsumeInput(Handle()) == 0) Broken();
    }

    void Wait(int events) const {
        if (limits_.Wait(PQsocket(Handle()), events) == 0) limits_.Check(PQsocket(Handle()));
    }

    std::string Words() const { return std::string(base::Trim(PQerrorMessage(Handle()))); }
    [[noreturn]] void Broken() const { Fail(Words()); }
    PGconn* Handle() const { return handle_.get(); }

    // Also closed when the login throws, as this member already exists by then.
    std::unique_ptr<PGconn, void (*)(PGconn*)> handle_{nullptr, PQfinish};
    int id_ = 0;
    Limits limits_;
};

}  // namespace

std::unique_ptr<Connection> ConnectPostgres(const Account& account, const Limits& limits) {
    return std::make_unique<Postgres>(account, limits);
}

}  // namespace nodes::sql
