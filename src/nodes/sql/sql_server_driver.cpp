#include "nodes/sql/sql_server_driver.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <sql.h>
#include <sqlext.h>
#include <sys/mman.h>
#include <unistd.h>

#include <boost/locale/encoding_utf.hpp>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "base/files/file.h"
#include "scripts/processes/worker_process.h"

namespace nodes::sql::driver {
namespace {

constexpr std::size_t kMaxShortText = 4000;

// All texts travel as UTF-16: narrow strings would be read in the locale's encoding.
std::u16string Wide(const std::string& text) { return boost::locale::conv::utf_to_utf<char16_t>(text); }
std::string Narrow(std::u16string_view text) {
    return boost::locale::conv::utf_to_utf<char>(text.data(), text.data() + text.size());
}
SQLWCHAR* Letters(const std::u16string& text) {
    static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text.data()));
}

// Of the driver manager and the driver, with those for names and certificates in the network.
constexpr const char* kFiles[] = {"/usr/local/lib",
                                  "/usr/local/share/ca-certificates",
                                  "/usr/share/ca-certificates",
                                  "/etc/odbcinst.ini",
                                  "/etc/odbc.ini",
                                  "/etc/freetds",
                                  "/etc/gai.conf",
                                  "/etc/gnutls",
                                  "/etc/host.conf",
                                  "/etc/hosts",
                                  "/etc/nsswitch.conf",
                                  "/etc/passwd",
                                  "/etc/resolv.conf",
                                  "/etc/services",
                                  "/etc/ssl/certs",
                                  "/etc/ssl/openssl.cnf"};

struct Handle {
    Handle(SQLSMALLINT type, SQLHANDLE parent) : type(type) {
        if (!SQL_SUCCEEDED(SQLAllocHandle(type, parent, &handle))) throw std::bad_alloc();
    }
    ~Handle() { SQLFreeHandle(type, handle); }
    Handle(const Handle&) = delete;

    struct Message {
        std::string words;
        std::string state;  // the five-character SQLSTATE
    };
    // The first message that is not just a warning (SQLSTATE class 01).
    std::optional<Message> Failure() const {
        static const re2::RE2 kSenders(R"(^(?:\[[^\]]*\])+)");
        std::u16string state(6, u'\0');
        std::u16string words(1024, u'\0');
        for (SQLSMALLINT at = 1;
             SQL_SUCCEEDED(SQLGetDiagRecW(type, handle, at, Letters(state), nullptr, Letters(words), 1024, nullptr));
             ++at) {
            Message message{Narrow(words.c_str()), Narrow(state.c_str())};
            if (message.words.find("Can't open lib") != std::string::npos || message.state == "IM002")
                return Message{"the driver for SQL Server is missing: install the package tdsodbc"};
            re2::RE2::Replace(&message.words, kSenders, "");
            if (!message.state.starts_with("01")) return message;
        }
        return std::nullopt;
    }
    // Whether the driver has found no server, or not even its name.
    bool FoundNobody() const {
        std::u16string state(6, u'\0');
        SQLINTEGER number = 0;
        for (SQLSMALLINT at = 1;
             SQL_SUCCEEDED(SQLGetDiagRecW(type, handle, at, Letters(state), &number, nullptr, 0, nullptr)); ++at)
            if (number == 20009 || number == 20013) return true;
        return false;
    }

    const SQLSMALLINT type;
    SQLHANDLE handle = nullptr;
};

// A statement and its answer.
class Exchange {
public:
    Exchange(const Handle& connection, Statement statement)
        : run_(SQL_HANDLE_STMT, connection.handle), statement_(std::move(statement)) {}

    Changes Run(Rows* rows) {
        Send();
        SQLLEN count = 0;
        // A batch, a procedure and a trigger answer for each of their statements; the author's own count comes last.
        do {
            SQLSMALLINT columns = 0;
            SQLNumResultCols(run_.handle, &columns);
            if (columns > 0) Read(static_cast<SQLUSMALLINT>(columns), std::exchange(rows, nullptr));
            if (SQLLEN own = -1; SQL_SUCCEEDED(SQLRowCount(run_.handle, &own)) && own >= 0) count = own;
        } while (Check(SQLMoreResults(run_.handle)));
        return {.rowAffected = count};
    }

private:
    void Send() {
        for (const std::string& value : statement_.values) {
            values_.push_back(Wide(value));
            sizes_.push_back(static_cast<SQLLEN>(values_.back().size() * sizeof(char16_t)));
        }
        for (std::size_t at = 0; at < values_.size(); ++at) {
            // The driver would cut a long text off at the size of the short type.
            const SQLSMALLINT type = values_[at].size() <= kMaxShortText ? SQL_WVARCHAR : SQL_WLONGVARCHAR;
            Check(SQLBindParameter(run_.handle, static_cast<SQLUSMALLINT>(at + 1), SQL_PARAM_INPUT, SQL_C_WCHAR, type,
                                   std::max(values_[at].size(), kMaxShortText), 0, Letters(values_[at]), sizes_[at],
                                   &sizes_[at]));
        }
        const std::u16string text = Wide(statement_.text);
        Check(SQLExecDirectW(run_.handle, Letters(text), static_cast<SQLINTEGER>(text.size())));
    }

    void Read(SQLUSMALLINT columns, Rows* rows) {
        std::vector<SQLSMALLINT> types(columns);
        std::vector<std::string> names;
        for (SQLUSMALLINT column = 1; rows && column <= columns; ++column) {
            std::u16string name(256, u'\0');
            SQLDescribeColW(run_.handle, column, Letters(name), 256, nullptr, &types[column - 1], nullptr, nullptr,
                            nullptr);
            names.push_back(Narrow(name.c_str()));
        }
        if (rows) rows->Name(std::move(names));
        while (Check(SQLFetch(run_.handle))) {
            if (!rows) continue;
            rows->Begin();
            for (SQLUSMALLINT column = 1; column <= columns; ++column) {
                const SQLSMALLINT type = types[column - 1];
                if (type == SQL_REAL) rows->Add(Number<float>(column, SQL_C_FLOAT));
                else if (type == SQL_FLOAT || type == SQL_DOUBLE) rows->Add(Number<double>(column, SQL_C_DOUBLE));
                else rows->Add(Text(column));
            }
        }
    }

    // Floats travel in binary, which the driver would format as 0.10000000000000001.
    template <class Floating>
    std::string Number(SQLUSMALLINT column, SQLSMALLINT type) {
        Floating number = 0;
        SQLLEN length = 0;
        Check(SQLGetData(run_.handle, column, type, &number, sizeof number, &length));
        return length == SQL_NULL_DATA ? "" : fmt::to_string(number);
    }

    // A long value comes in zero-terminated pieces.
    std::string Text(SQLUSMALLINT column) {
        std::u16string text;
        char16_t piece[4097];
        for (SQLLEN left = 0;;) {
            if (!Check(SQLGetData(run_.handle, column, SQL_C_WCHAR, piece, sizeof piece, &left))) break;
            if (left == SQL_NULL_DATA) break;
            const bool is_last = left != SQL_NO_TOTAL && left < static_cast<SQLLEN>(sizeof piece);
            text.append(piece, is_last ? static_cast<std::size_t>(left) / sizeof(char16_t) : std::size(piece) - 1);
            if (is_last) break;
        }
        return Narrow(text);
    }

    // False when nothing more comes. An error that follows a successful part may be reported as a mere warning.
    bool Check(SQLRETURN result) const {
        if (result == SQL_SUCCESS) return true;
        if (const auto failure = run_.Failure()) Fail(failure->words, failure->state == "42000", statement_);
        if (result != SQL_SUCCESS_WITH_INFO && result != SQL_NO_DATA) Fail("the statement has failed");
        return result != SQL_NO_DATA;
    }

    Handle run_;
    const Statement statement_;
    std::vector<std::u16string> values_;  // the driver keeps pointers to them
    std::vector<SQLLEN> sizes_;
};

struct Environment : Handle {
    Environment() : Handle(SQL_HANDLE_ENV, SQL_NULL_HANDLE) {
        SQLSetEnvAttr(handle, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    }
};

// A line of the file below, which the driver manager cuts off at a thousand bytes.
std::string Line(std::string_view key, const std::string& value) {
    constexpr std::size_t kMaxBytes = 500;
    if (value.size() > kMaxBytes || std::ranges::any_of(value, [](unsigned char c) { return c < ' '; }))
        Fail("the credential's host and database must be short names without line breaks");
    return fmt::format("{}={}\n", key, value);
}

// A connection string would have to be taken apart by the driver manager and by the driver, which disagree about "}"
// and letters beyond Latin-1: a password could name a library to load. So the manager gets the user and the password
// each by itself, and the rest in a file.
void LogIn(const Handle& connection, const Account& account) {
    const base::File file(::memfd_create("odbc.ini", MFD_CLOEXEC));
    if (!file.WriteAll("[server]\nDriver=FreeTDS\nTDS_Version=7.4\n" + Line("Server", account.host) +
                       Line("Port", std::to_string(account.port)) + Line("Database", account.database)))
        Fail("the login can't be prepared");
    ::setenv("ODBCINI", fmt::format("/proc/self/fd/{}", file.Number()).c_str(), 1);
    const std::u16string texts[] = {u"server", Wide(account.user), Wide(account.password)};
    const auto size = [&](int text) { return static_cast<SQLSMALLINT>(texts[text].size()); };
    if (!SQL_SUCCEEDED(SQLConnectW(connection.handle, Letters(texts[0]), size(0), Letters(texts[1]), size(1),
                                   Letters(texts[2]), size(2))))
        base::ThrowInternal(connection.Failure().value_or(Handle::Message{"the login has failed"}).words,
                            connection.FoundNobody() ? NobodyThere() : base::Reason());
}

template <class T>
T Next() {
    return json::To<T>(json::Parse(scripts::worker::Receive()));
}

void Tell(const Answer& answer) { scripts::worker::Send(json::Text(json::ToValue(answer))); }

// Nothing is freed: the driver would first read the rest of a response, which may never end.
[[noreturn]] void TellAndEnd(const Answer& answer) {
    static std::atomic_flag is_ending;
    while (is_ending.test_and_set()) ::pause();  // the other thread ends the process
    Tell(answer);
    ::_exit(0);
}

// The library can't be interrupted while it reads a value that is far too long.
void EndWhenFlooded() {
    constexpr int kMaxSocket = 64;  // the process has few files, and one TCP connection
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(20)))
        for (int socket = 0; socket < kMaxSocket; ++socket)
            if (Limits::IsFlooded(socket)) TellAndEnd({.error = Limits::TooMuch().what()});
}

}  // namespace

void Serve(std::span<const char* const> arguments) {
    if (!scripts::worker::Begin(arguments, kArgument, {.files = kFiles, .network = true})) return;
    const Environment environment;
    const Handle connection(SQL_HANDLE_DBC, environment.handle);
    std::optional<Exchange> exchange;
    try {
        LogIn(connection, Next<Account>());
        Tell({});
        std::thread(EndWhenFlooded).detach();
        auto question = Next<Question>();
        exchange.emplace(connection, Statement{std::move(question.text), std::move(question.values)});
        Rows rows;
        const Changes changes = exchange->Run(&rows);
        auto table = rows.Take();
        TellAndEnd({.rows = table ? json::Value(std::move(*table)) : json::Value(), .changes = changes});
    } catch (const std::exception& error) {
        TellAndEnd({.error = *error.what() ? error.what() : "the database has refused without a word",
                    .nobodyThere = !base::ReasonOf(error).empty()});
    }
}

}  // namespace nodes::sql::driver
