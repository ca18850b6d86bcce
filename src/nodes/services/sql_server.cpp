/*
 * Runs statements on SQL Server through ODBC and the FreeTDS driver, turning texts from UTF-8 to
 * UTF-16 and back. The constructor logs in with a connection string; Query and Change each open a
 * statement handle of their own, tie the stop token to SQLCancel and let Execute bind the values
 * and run the text. Check sorts the failures of a statement into late or stopped ones and those
 * that the server or driver reports.
 */
#include <fmt/format.h>
#include <sql.h>
#include <sqlext.h>

#include <boost/locale/encoding_utf.hpp>

#include "nodes/services/sql_connection.h"

namespace nodes::sql {
namespace {

// All texts travel as UTF-16: others would be taken for the locale's.
std::u16string Wide(const std::string& text) { return boost::locale::conv::utf_to_utf<char16_t>(text); }
std::string Narrow(std::u16string_view text) {
    return boost::locale::conv::utf_to_utf<char>(text.data(), text.data() + text.size());
}
SQLWCHAR* Letters(const std::u16string& text) {
    static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text.data()));
}

// The driver reads a value in braces up to "};", and knows no way to write these two signs.
std::string Quoted(const std::string& value) {
    if (value.find("};") != value.npos || value.find('\0') != value.npos)
        throw base::Error(base::codes::kInternal, "the credential holds \"};\", which SQL Server's driver can't read");
    // Braces let a value hold signs that would end it otherwise: the password a;b becomes {a;b}.
    return "{" + value + "}";
}

// Owns one ODBC handle from its making to its freeing. It can't be copied, as a second owner would
// free the handle again.
struct Handle {
    Handle(SQLSMALLINT type, SQLHANDLE parent) : type(type) {
        if (!SQL_SUCCEEDED(SQLAllocHandle(type, parent, &handle))) throw std::bad_alloc();
    }
    ~Handle() { SQLFreeHandle(type, handle); }
    Handle(const Handle&) = delete;

    // The driver's first message, and its state: a code of five signs.
    std::pair<std::string, std::string> Message() const {
        std::u16string state(6, u'\0');
        std::u16string words(1024, u'\0');
        SQLGetDiagRecW(type, handle, 1, Letters(state), nullptr, Letters(words), 1024, nullptr);
        return {Narrow(words.c_str()), Narrow(state.c_str())};
    }

    const SQLSMALLINT type;
    SQLHANDLE handle = nullptr;
};

class SqlServer final : public Connection {
public:
    explicit SqlServer(const Access& access) : access_(access) {
        const accounts::Database& account = access.account;
        // Must come before the connecting: a login timeout set later has no effect.
        SetNumber(SQL_ATTR_LOGIN_TIMEOUT, account.connectTimeout);
        SetNumber(SQL_ATTR_CONNECTION_TIMEOUT, access.timeout.count());
        const std::u16string text = Wide(fmt::format(
            "Driver=FreeTDS;TDS_Version=7.4;Server={};Port={};Database={};UID={};PWD={};", Quoted(account.host),
            account.port, Quoted(account.database), Quoted(account.user), Quoted(account.password)));
        const auto result =
            SQLDriverConnectW(connection_.handle, nullptr, Letters(text), static_cast<SQLSMALLINT>(text.size()),
                              nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
        if (SQL_SUCCEEDED(result)) return;
        // A throw from here still frees both handles, as they are finished members, but skips the
        // destructor's SQLDisconnect.
        const auto [words, state] = connection_.Message();
        const bool has_driver = words.find("Can't open lib") == words.npos && state != "IM002";
        throw base::Error(base::codes::kInternal,
                          has_driver ? words : "the driver for SQL Server is missing: install the package tdsodbc");
    }
    // ODBC refuses to free a handle that is still connected, so this runs before connection_ goes.
    ~SqlServer() override { SQLDisconnect(connection_.handle); }

    json::Array Query(const Statement& statement) override {
        Handle run(SQL_HANDLE_STMT, connection_.handle);
        // A stop may come from another thread while this one waits in the driver, which ODBC
        // allows for SQLCancel. The callback is declared after run and so goes first: its
        // destructor waits for a call under way, and the handle isn't freed under it.
        const std::stop_callback stop(access_.stop, [&] { SQLCancel(run.handle); });
        Execute(run, statement);
        Rows rows;
        SQLSMALLINT columns = 0;
        SQLNumResultCols(run.handle, &columns);
        for (SQLUSMALLINT column = 1; column <= columns; ++column) {
            std::u16string name(256, u'\0');
            SQLDescribeColW(run.handle, column, Letters(name), 256, nullptr, nullptr, nullptr, nullptr, nullptr);
            rows.Name(Narrow(name.c_str()));
        }
        // The end is told apart before Check, which would take SQL_NO_DATA for a failure.
        for (SQLRETURN result; (result = SQLFetch(run.handle)) != SQL_NO_DATA;) {
            Check(result, run, statement);
            rows.Begin();
            for (SQLUSMALLINT column = 1; column <= columns; ++column) rows.Add(Value(run, column, statement));
        }
        return rows.Take();
    }

    Changes Change(const Statement& statement) override {
        Handle run(SQL_HANDLE_STMT, connection_.handle);
        const std::stop_callback stop(access_.stop, [&] { SQLCancel(run.handle); });
        Execute(run, statement);
        SQLLEN count = 0;
        SQLRowCount(run.handle, &count);
        return {.rowAffected = count};
    }

private:
    void SetNumber(SQLINTEGER attribute, std::int64_t seconds) {
        // ODBC takes such a number in the pointer itself, not at an address.
        SQLSetConnectAttr(connection_.handle, attribute, reinterpret_cast<SQLPOINTER>(seconds), SQL_IS_UINTEGER);
    }

    void Execute(const Handle& run, const Statement& statement) const {
        SQLSetStmtAttr(run.handle, SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(access_.timeout.count()), 0);
        std::vector<std::u16string> values;
        std::vector<SQLLEN> sizes;
        for (const std::string& value : statement.values) {
            values.push_back(Wide(value));
            sizes.push_back(static_cast<SQLLEN>(values.back().size() * sizeof(char16_t)));
        }
        // Binding only notes the addresses; SQLExecDirectW reads them. So both vectors are
        // complete before the first bind, as growth would move their elements. The column's size
        // counts UTF-16 units and is at least 1, since ODBC refuses 0 for an empty text, while
        // sizes counts bytes: "ab" has 2 and 4.
        for (std::size_t at = 0; at < values.size(); ++at)
            Check(SQLBindParameter(run.handle, static_cast<SQLUSMALLINT>(at + 1), SQL_PARAM_INPUT, SQL_C_WCHAR,
                                   SQL_WVARCHAR, std::max<SQLULEN>(values[at].size(), 1), 0, Letters(values[at]),
                                   sizes[at], &sizes[at]),
                  run, statement);
        const std::u16string text = Wide(statement.text);
        const auto result = SQLExecDirectW(run.handle, Letters(text), static_cast<SQLINTEGER>(text.size()));
        // An update that finds no row.
        if (result != SQL_NO_DATA) Check(result, run, statement);
    }

    // A long value comes in pieces.
    std::string Value(const Handle& run, SQLUSMALLINT column, const Statement& statement) const {
        std::u16string value;
        std::u16string piece(4096, u'\0');
        // Each call brings at most 4095 units and a closing zero: a value of 10000 comes as 4095,
        // 4095 and 1810, and only the last call returns SQL_SUCCESS. A null gives an empty text.
        for (SQLLEN length = 0;;) {
            const auto result = SQLGetData(run.handle, column, SQL_C_WCHAR, piece.data(),
                                           static_cast<SQLLEN>(piece.size() * sizeof(char16_t)), &length);
            if (result == SQL_NO_DATA) break;
            Check(result, run, statement);
            if (length == SQL_NULL_DATA) break;
            value += piece.c_str();
            if (result == SQL_SUCCESS) break;
        }
        // Turned only when whole, as a surrogate pair may be split between two pieces.
        return Narrow(value);
    }

    void Check(SQLRETURN result, const Handle& run, const Statement& statement) const {
        if (SQL_SUCCEEDED(result)) return;
        // Read at once, since the next call on the handle clears the message. A canceled statement
        // fails with a state of its own, so the stop token is asked as well. HYT00 and HYT01 are
        // ODBC's timeouts; 42000 covers syntax errors and refused access.
        const auto [words, state] = run.Message();
        if (access_.stop.stop_requested() || state == "HYT00" || state == "HYT01") FailLate(access_);
        Fail(words, state == "42000", statement);
    }

    struct Environment : Handle {
        Environment() : Handle(SQL_HANDLE_ENV, SQL_NULL_HANDLE) {
            SQLSetEnvAttr(handle, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
        }
    };

    const Access access_;
    // The order matters: the environment must have its version before a connection is allocated
    // from it, and must be freed after that connection.
    Environment environment_;
    Handle connection_{SQL_HANDLE_DBC, environment_.handle};
};

}  // namespace

std::unique_ptr<Connection> ConnectSqlServer(const Access& access) { return std::make_unique<SqlServer>(access); }

}  // namespace nodes::sql
