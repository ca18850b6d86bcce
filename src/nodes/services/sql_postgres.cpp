/*
 * Runs statements on a PostgreSQL server through libpq's asynchronous calls, so that a deadline or
 * a stop can end the waiting. The constructor connects; Query and Change each give one statement
 * to Send and then draw results from Next until it returns null. The waiting goes through Wait,
 * which reads the shared deadline end_. Connect and Send set it anew, so one timeout spans the
 * sending and all results of a statement.
 */
#include <fmt/format.h>
#include <libpq-fe.h>
#include <poll.h>

#include <algorithm>
#include <charconv>

#include "base/values.h"
#include "nodes/services/sql_connection.h"

namespace nodes::sql {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;
using Result = std::unique_ptr<PGresult, void (*)(PGresult*)>;

class Postgres final : public Connection {
public:
    explicit Postgres(const Access& access) : access_(access) {
        const accounts::Database& account = access.account;
        // Such a "host" is a socket of this machine, where the server itself may have an account.
        if (account.host.starts_with('/') || account.host.starts_with('@'))
            throw base::Error(base::codes::kInternal, "the host must be a name or an address");
        const std::string port = std::to_string(account.port);
        const char* const names[] = {"host",     "port",       "user",
                                     "password", "dbname",     "client_encoding",
                                     "passfile", "gssencmode", "application_name",
                                     nullptr};
        // Paired with the names by position, and both lists end with a null. With an empty
        // password libpq would look into a password file, and /dev/null has none to offer.
        const char* const values[] = {account.host.c_str(),
                                      port.c_str(),
                                      account.user.c_str(),
                                      account.password.c_str(),
                                      account.database.c_str(),
                                      "UTF8",
                                      "/dev/null",
                                      "disable",
                                      "quenrift",
                                      nullptr};
        connection_ = PQconnectStartParams(names, values, 0);
        // Null means only that memory ran out. Other failures come up in Connect, as
        // PGRES_POLLING_FAILED.
        if (!connection_) throw std::bad_alloc();
        try {
            Connect();
        } catch (...) {
            // The destructor doesn't run when the constructor throws, so the connection is given
            // back here.
            PQfinish(connection_);
            throw;
        }
    }
    ~Postgres() override { PQfinish(connection_); }

    json::Array Query(const Statement& statement) override {
        Send(statement);
        // Takes effect only after the statement is sent and before its first result is taken,
        // hence between Send and Next.
        PQsetSingleRowMode(connection_);  // so that too many are noticed in time
        Rows rows;
        bool named = false;
        while (const Result result = Next(statement)) {
            // Each row comes as a result of its own, and one without rows ends them. That one has
            // the columns too, so a query that finds nothing still gets its names.
            const int columns = PQnfields(result.get());
            for (int column = 0; !named && column < columns; ++column) rows.Name(PQfname(result.get(), column));
            named = true;
            for (int row = 0; row < PQntuples(result.get()); ++row) {
                rows.Begin();
                for (int column = 0; column < columns; ++column)
                    rows.Add({PQgetvalue(result.get(), row, column),
                              static_cast<std::size_t>(PQgetlength(result.get(), row, column))});
            }
        }
        return rows.Take();
    }

    Changes Change(const Statement& statement) override {
        Send(statement);
        Changes changes;
        while (const Result result = Next(statement)) {
            // Empty for statements that count no rows, such as "create table"; from_chars then
            // leaves rowAffected as it was.
            const std::string_view count = PQcmdTuples(result.get());
            std::from_chars(count.data(), count.data() + count.size(), changes.rowAffected);
        }
        return changes;
    }

private:
    void Connect() {
        end_ = Clock::now() + std::chrono::seconds(access_.account.connectTimeout);
        // libpq wants the first round to wait as if PQconnectPoll had asked for writing.
        for (auto state = PGRES_POLLING_WRITING; state != PGRES_POLLING_OK; state = PQconnectPoll(connection_)) {
            if (state == PGRES_POLLING_FAILED) throw base::Error(base::codes::kInternal, Words());
            if (!Wait(state == PGRES_POLLING_READING ? POLLIN : POLLOUT))
                throw base::Error(base::codes::kInternal, access_.stop.stop_requested()
                                                              ? "the statement was canceled"
                                                              : "the database can't be reached in time");
        }
    }

    void Send(const Statement& statement) {
        end_ = Clock::now() + access_.timeout;
        bool has_zero = statement.text.find('\0') != std::string::npos;
        std::vector<const char*> values;
        // Values go out as C strings, which end at the first zero byte, so such a value is refused
        // rather than cut off. The pointers lead into the statement's own strings.
        for (const std::string& value : statement.values) {
            has_zero = has_zero || value.find('\0') != value.npos;
            values.push_back(value.c_str());
        }
        if (has_zero) Fail("PostgreSQL takes no text with a zero byte", false, statement);
        PQsetnonblocking(connection_, 1);
        if (PQsendQueryParams(connection_, statement.text.c_str(), static_cast<int>(values.size()), nullptr,
                              values.data(), nullptr, nullptr, 0) == 0)
            Fail(Words(), false, statement);
        // The server may stop reading until its own output is taken, so input is read here as
        // well; otherwise both sides could wait for each other.
        while (PQflush(connection_) > 0)
            if (!Wait(POLLIN | POLLOUT) || PQconsumeInput(connection_) == 0) FailLate(access_);
    }

    // Null after the last one.
    Result Next(const Statement& statement) {
        // PQgetResult would block while the connection is busy, whatever the deadline or a stop
        // says.
        while (PQisBusy(connection_)) {
            if (!Wait(POLLIN)) FailLate(access_);
            if (PQconsumeInput(connection_) == 0) Fail(Words(), false, statement);
        }
        Result result(PQgetResult(connection_), PQclear);
        if (!result) return result;
        const auto status = PQresultStatus(result.get());
        if (status == PGRES_COPY_IN || status == PGRES_COPY_OUT || status == PGRES_COPY_BOTH)
            Fail("this node can't copy data from or to a file", false, statement);
        if (status == PGRES_FATAL_ERROR || status == PGRES_BAD_RESPONSE) {
            // 42601 is the SQLSTATE of a syntax error; a failure without a state doesn't count as
            // one.
            const char* const state = PQresultErrorField(result.get(), PG_DIAG_SQLSTATE);
            Fail(std::string(base::Trim(PQresultErrorMessage(result.get()))),
                 state && std::string_view(state) == "42601", statement);
        }
        return result;
    }

    // False when the time is over or the run was stopped.
    bool Wait(int events) const {
        while (!access_.stop.stop_requested()) {
            // A stop can't wake poll, so it waits 100 ms at most and then looks again: with 250 ms
            // left it polls for 100, 100 and 50. Less than a whole millisecond counts as over.
            const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end_ - Clock::now());
            if (left <= 0ms) return false;
            pollfd socket{.fd = PQsocket(connection_), .events = static_cast<short>(events), .revents = 0};
            if (::poll(&socket, 1, static_cast<int>(std::min(left, 100ms).count())) > 0) return true;
        }
        return false;
    }

    std::string Words() const { return std::string(base::Trim(PQerrorMessage(connection_))); }

    const Access access_;
    PGconn* connection_ = nullptr;
    Clock::time_point end_;
};

}  // namespace

std::unique_ptr<Connection> ConnectPostgres(const Access& access) { return std::make_unique<Postgres>(access); }

}  // namespace nodes::sql
