/*
 * Runs statements on one connection to MySQL or MariaDB and turns server errors into the storage
 * layer's exceptions. A Statement borrows its prepared handle from a cache keyed by the SQL text
 * and gives it back when done. Run, Change and Commit first send the rows that AppendRow has
 * collected, which keeps the order of the calls. Fail notes in loss_ that a transaction or the
 * link is gone; from then on RequireTransaction refuses statements, until Leave rolls back and
 * clears the state of a connection that isn't broken.
 */
#include "storage/mysql/mysql_connection.h"

#include <errmsg.h>
#include <fmt/format.h>
#include <mysqld_error.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <stdexcept>
#include <utility>

#include "base/reason.h"
#include "base/text/utf8.h"

namespace storage {
namespace {

// All connections of one server share its limit of prepared statements.
constexpr std::size_t kMaxStatements = 100;
// Also how long a probe waits for an answer.
constexpr unsigned kConnectSeconds = 5;
// Longer than any statement takes. A silent link is noticed much earlier, by SilenceWatch.
constexpr unsigned kAnswerSeconds = 120;
// A day, since altering a large table can take hours.
constexpr unsigned kSchemaSeconds = 24 * 3600;
constexpr std::size_t kPacketOverhead = 16;  // at most, of a statement and of each of its values
// A text that would fill more than the 64th part of the server's longest packet travels by itself, ahead of its
// statement: else they share that packet.
constexpr std::size_t kParts = 64;
// The longest piece in which such a text is sent.
constexpr std::size_t kPiece = 1 << 20;
constexpr std::size_t kMegabyte = 1 << 20;

// Makes MySQL read the same SQL as SQLite does, and reject values that it would otherwise alter silently. The two last
// timeouts end the transaction of a frozen process, whose locks would hold up the others.
constexpr const char* kSession =
    "set sql_mode='STRICT_ALL_TABLES,NO_ENGINE_SUBSTITUTION,PIPES_AS_CONCAT,ANSI_QUOTES,NO_BACKSLASH_ESCAPES', "
    "autocommit=0, innodb_lock_wait_timeout={}, wait_timeout=10, net_write_timeout=10, collation_connection={}";
// How long a statement waits for a row lock, except with Use::WriteShared, which hardly waits.
constexpr int kLockSeconds = 10;

// Some messages quote the stored value, which may be a secret: Duplicate entry 'VALUE' for key 'name'.
std::string WithoutValue(std::string_view words) {
    for (const std::string_view mark : {"entry '", "value: '"}) {
        const auto start = words.find(mark);
        if (start == words.npos) continue;
        // Searched from the end, because the value may itself contain these words. "Duplicate
        // entry 'abc' for key 'name'" becomes "Duplicate entry '...' for key 'name'"; without this
        // tail all that follows the mark is dropped.
        const auto end = words.rfind("' for ");
        return fmt::format("{}...{}", words.substr(0, start + mark.size()),
                           end == words.npos ? "'" : words.substr(end));
    }
    return std::string(words);
}

// Empty if `before` isn't found; without `after` it is all the rest.
std::string TextBetween(std::string_view text, std::string_view before, std::string_view after) {
    const std::size_t found = text.find(before);
    if (found == text.npos) return {};
    text.remove_prefix(found + before.size());
    return std::string(text.substr(0, text.find(after)));
}

// A text has more characters than its column takes. SQLite takes texts of any length.
struct TooLong : base::Error {
    // Carries the column's name, with which Change looks up the limit.
    TooLong(std::string name, std::string cause)
        : Error(base::codes::kInvalidParams, "a text is too long for the database", std::move(cause)),
          column(std::move(name)) {}
    std::string column;
};

// Failures that a repetition of the whole job may overcome. By default a lock timeout undoes only
// its statement, yet it counts as the loss of the transaction here, like a deadlock.
bool IsConflict(unsigned code) {
    return code == ER_LOCK_DEADLOCK || code == ER_LOCK_WAIT_TIMEOUT || code == ER_CHECKREAD ||
           code == ER_NEED_REPREPARE || code == ER_TABLE_DEF_CHANGED || code == ER_MAX_PREPARED_STMT_COUNT_REACHED;
}

// The first range holds the client library's own errors, such as a lost link; the other two codes
// come from a server that is closing the connection.
bool EndsConnection(unsigned code) {
    return (code >= CR_MIN_ERROR && code <= CR_MAX_ERROR) || code == ER_SERVER_SHUTDOWN || code == ER_CONNECTION_KILLED;
}

// The server is full, read-only or short of something: the statement is not to blame.
bool IsOutage(unsigned code) {
    constexpr unsigned kCodes[] = {ER_DISK_FULL,
                                   ER_RECORD_FILE_FULL,
                                   ER_GET_ERRNO,
                                   ER_GET_ERRMSG,
                                   ER_ERROR_ON_WRITE,
                                   ER_ERROR_ON_READ,
                                   ER_CANT_CREATE_FILE,
                                   ER_OUTOFMEMORY,
                                   ER_OUT_OF_RESOURCES,
                                   ER_LOCK_TABLE_FULL,
                                   ER_OPEN_AS_READONLY,
                                   ER_OPTION_PREVENTS_STATEMENT,
                                   ER_READ_ONLY_MODE,
                                   ER_QUERY_INTERRUPTED,
                                   ER_ERROR_DURING_COMMIT,
                                   ER_USER_LIMIT_REACHED,
                                   ER_TOO_MANY_CONCURRENT_TRXS,
                                   ER_UNKNOWN_COM_ERROR};
    return std::ranges::find(kCodes, code) != std::end(kCodes);
}

unsigned Port(const std::string& text) {
    unsigned port = 0;
    // The whole text must be a number: "3306x" stops early, "" and "-1" don't parse, and "70000"
    // is out of range.
    const auto read = std::from_chars(text.data(), text.data() + text.size(), port);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size() || port == 0 || port > 65535)
        throw Unavailable(fmt::format("\"{}\" is no port", text));
    return port;
}

}  // namespace

// A prepared statement, borrowed from the cache while it runs.
class MysqlConnection::Statement {
public:
    Statement(MysqlConnection& connection, std::string_view sql) : connection_(connection) {
        // Comes first, so that after a loss nothing is borrowed or prepared.
        connection.RequireTransaction();
        auto& cache = connection.statements_;
        auto place = cache.find(sql);
        // The null left behind marks the handle as lent. A second statement with the same SQL then
        // finds null and prepares a handle of its own, so that nested reads don't disturb each
        // other.
        if (place != cache.end()) handle_ = std::exchange(place->second, nullptr);
        if (!handle_) Prepare(sql);
        // Only now: an entry for what can't be prepared would count as running for good.
        if (place == cache.end()) {
            // Entries whose handle is lent stay, so the cache can exceed the limit while many
            // statements run.
            if (cache.size() >= kMaxStatements) connection.DropIdleStatements();
            place = cache.emplace(sql, nullptr).first;
        }
        slot_ = &place->second;
    }
    ~Statement() {
        // Frees the buffered rows, so that the handle can be executed again.
        mysql_stmt_free_result(handle_);
        // The entry is already filled if another statement with the same SQL finished first; it
        // keeps only one handle. After a loss none is kept.
        if (*slot_ || connection_.loss_ != Loss::None) mysql_stmt_close(handle_);
        else *slot_ = handle_;
    }
    Statement(const Statement&) = delete;

    void Execute(std::span<const Bound> values) {
        // The client library reads as many binds as the statement has parameters, and would run
        // past the end of a shorter vector.
        if (values.size() != mysql_stmt_param_count(handle_))
            throw std::logic_error(
                fmt::format("{} values for a statement with {}", values.size(), mysql_stmt_param_count(handle_)));
        std::vector<MYSQL_BIND> binds(values.size());
        // Converted texts live here until the statement has been executed, as the binds only point
        // to them. The vector has its full size from the start, since growing could move short
        // texts.
        std::vector<std::string> texts(values.size());
        const std::size_t limit = connection_.max_packet_bytes_;
        // With a limit of 64 MB a text is long from just above 1 MB. Numbers have no buffer_length
        // and are never long.
        const auto is_long = [limit](const MYSQL_BIND& bind) { return bind.buffer_length > limit / kParts; };
        std::size_t together = kPacketOverhead;
        for (std::size_t at = 0; at < values.size(); ++at) {
            Bind(binds[at], values[at], texts[at]);
            // The server ends a connection that brings too much, which would look like an outage.
            RequireRoom(binds[at].buffer_length);
            // A long text adds only its overhead, because its bytes travel in packets of their
            // own.
            together += kPacketOverhead + (is_long(binds[at]) ? 0 : binds[at].buffer_length);
        }
        // Texts that each have room can still be too much together: 65 texts of 1 MB under a limit
        // of 64 MB, none of them long.
        RequireRoom(together);
        if (!binds.empty() && mysql_stmt_bind_param(handle_, binds.data())) Fail();
        // The client library takes long data only after the parameters are bound and before the
        // statement is executed.
        for (std::size_t at = 0; at < binds.size(); ++at)
            if (is_long(binds[at])) SendAhead(at, binds[at]);
        if (mysql_stmt_execute(handle_)) Fail();
    }

    // Buffers the whole result: the connection is free for the next statement while its rows are read.
    void Store() {
        // A statement without columns, such as an insert, has no result to store.
        if (mysql_stmt_field_count(handle_) > 0 && mysql_stmt_store_result(handle_)) Fail();
    }

    [[noreturn]] void Fail() { connection_.Fail(mysql_stmt_errno(handle_), mysql_stmt_error(handle_)); }

    MYSQL_STMT* Handle() const { return handle_; }

private:
    // Called before any value is sent, so a refusal leaves the connection and its transaction
    // usable.
    void RequireRoom(std::size_t bytes) const {
        const std::size_t limit = connection_.max_packet_bytes_;
        if (bytes <= limit) return;
        // Rounded up, so that one byte above 16 MB reads as 17 MB against a maximum of 16, not as
        // 16 against 16.
        const std::string size = std::to_string((bytes + kMegabyte - 1) / kMegabyte);
        const std::string max = std::to_string(limit / kMegabyte);
        throw base::Failure(
            base::codes::kInternal,
            fmt::format("{} MB are too large for the database: its max_allowed_packet is {} MB", size, max),
            base::Because("too_large_to_store").With("size", size).With("max", max).OnPages("error.too_large"));
    }

    void SendAhead(std::size_t place, const MYSQL_BIND& bind) {
        const std::string_view text(static_cast<const char*>(bind.buffer), bind.buffer_length);
        // Half a packet leaves room for the header: a limit of 1 MB gives pieces of 512 KB.
        const std::size_t piece = std::min(kPiece, connection_.max_packet_bytes_ / 2);
        for (std::size_t at = 0; at < text.size(); at += piece)
            if (mysql_stmt_send_long_data(handle_, static_cast<unsigned>(place), text.data() + at,
                                          std::min(piece, text.size() - at)))
                Fail();
    }

    void Prepare(std::string_view sql) {
        handle_ = mysql_stmt_init(connection_.handle_);
        if (!handle_) throw std::bad_alloc();
        if (mysql_stmt_prepare(handle_, sql.data(), sql.size()) == 0) return;
        const unsigned code = mysql_stmt_errno(handle_);
        // Copied, because the library's text belongs to the handle that is closed next.
        const std::string words = mysql_stmt_error(handle_);
        mysql_stmt_close(handle_);
        // The constructor hasn't finished, so no destructor would close the handle: that is done
        // before this throws.
        connection_.Fail(code, words.c_str());
    }

    // `made` keeps a text that the server gets instead of the value.
    static void Bind(MYSQL_BIND& bind, const Bound& value, std::string& made) {
        const auto set_text = [&](std::string_view text) {
            bind.buffer_type = MYSQL_TYPE_STRING;
            // An empty view may have a null pointer; the value is still an empty text, not NULL.
            bind.buffer = const_cast<char*>(text.data() ? text.data() : "");
            bind.buffer_length = text.size();
        };
        if (const auto* integer = std::get_if<std::int64_t>(&value)) {
            // The bind points into the caller's value, which must outlive the execution.
            bind.buffer_type = MYSQL_TYPE_LONGLONG;
            bind.buffer = const_cast<std::int64_t*>(integer);
        } else if (const auto* real = std::get_if<double>(&value)) {
            bind.buffer_type = MYSQL_TYPE_DOUBLE;
            bind.buffer = const_cast<double*>(real);
        } else if (const auto* text = std::get_if<std::string_view>(&value)) {
            // The server rejects a row that holds invalid UTF-8.
            set_text(base::IsUtf8(*text) ? *text : std::string_view(made = base::ToUtf8(*text)));
        } else if (const auto* time = std::get_if<base::Time>(&value); time && *time != base::Time{}) {
            set_text(made = base::TimeText(*time));
        } else {
            // A zero time ends up here too and is stored as NULL.
            bind.buffer_type = MYSQL_TYPE_NULL;
        }
    }

    MysqlConnection& connection_;
    // The cache entry that gets the handle back.
    MYSQL_STMT** slot_ = nullptr;
    MYSQL_STMT* handle_ = nullptr;
};

// Keeps its statement borrowed for as long as the rows live. No result buffers are bound: each
// getter fetches one column of the current row in the type that it needs, so it may be called only
// after Next has returned true.
class MysqlConnection::MysqlRows final : public Rows {
public:
    MysqlRows(MysqlConnection& connection, std::string_view sql, std::span<const Bound> values)
        : statement_(connection, sql) {
        statement_.Execute(values);
        statement_.Store();
    }

    bool Next() override {
        // Fetching from a statement without a result would be an error.
        if (mysql_stmt_field_count(statement_.Handle()) == 0) return false;
        const int result = mysql_stmt_fetch(statement_.Handle());
        // 1 means failure; any other result but MYSQL_NO_DATA means that there is a row.
        if (result == 1) statement_.Fail();
        return result != MYSQL_NO_DATA;
    }
    bool IsNull(int column) const override {
        // A buffer of size 0 is enough, as only the null flag matters.
        char nothing = 0;
        return Fetch(column, MYSQL_TYPE_STRING, &nothing, 0).null;
    }
    std::int64_t Integer(int column) const override {
        // Stays 0 if the column is NULL.
        std::int64_t value = 0;
        Fetch(column, MYSQL_TYPE_LONGLONG, &value, sizeof value);
        return value;
    }
    double Real(int column) const override {
        double value = 0;
        Fetch(column, MYSQL_TYPE_DOUBLE, &value, sizeof value);
        return value;
    }
    std::string Text(int column) const override {
        std::array<char, 256> start;
        const Fetched fetched = Fetch(column, MYSQL_TYPE_STRING, start.data(), start.size());
        if (fetched.null) return {};
        // The reported length is that of the whole value, even if the buffer held only its start.
        // A text of 300 bytes is therefore fetched again, into a string of exactly that size,
        // while one of up to 256 needs a single fetch.
        if (fetched.length <= start.size()) return {start.data(), fetched.length};
        std::string whole(fetched.length, '\0');
        Fetch(column, MYSQL_TYPE_STRING, whole.data(), whole.size());
        return whole;
    }
    base::Time Time(int column) const override { return base::TimeFromText(Text(column)); }

private:
    struct Fetched {
        bool null;
        std::size_t length;
    };
    Fetched Fetch(int column, enum_field_types type, void* target, std::size_t size) const {
        MYSQL_BIND bind{};
        unsigned long length = 0;
        my_bool null = 0;
        bind.buffer_type = type;
        bind.buffer = target;
        bind.buffer_length = size;
        bind.length = &length;
        bind.is_null = &null;
        if (mysql_stmt_fetch_column(statement_.Handle(), &bind, column, 0))
            throw std::logic_error(fmt::format("no column {} in this row", column));
        return {null != 0, length};
    }

    Statement statement_;
};

MysqlConnection::MysqlConnection(const MysqlAddress& address, Use use) : handle_(mysql_init(nullptr)), use_(use) {
    if (!handle_) throw std::bad_alloc();
    try {
        const unsigned port = Port(address.port);
        const unsigned protocol = MYSQL_PROTOCOL_TCP;
        const unsigned answer = use == Use::Schema  ? kSchemaSeconds
                                : use == Use::Probe ? kConnectSeconds
                                                    : kAnswerSeconds;
        const unsigned no = 0;
        mysql_options(handle_, MYSQL_OPT_PROTOCOL, &protocol);
        mysql_options(handle_, MYSQL_OPT_CONNECT_TIMEOUT, &kConnectSeconds);
        mysql_options(handle_, MYSQL_OPT_READ_TIMEOUT, &answer);
        mysql_options(handle_, MYSQL_OPT_WRITE_TIMEOUT, &answer);
        mysql_options(handle_, MYSQL_OPT_LOCAL_INFILE, &no);  // else the server may ask for our files
        mysql_options(handle_, MYSQL_SET_CHARSET_NAME, "utf8mb4");
        // Changed rows are those that matched, as on SQLite.
        if (!mysql_real_connect(handle_, address.host.c_str(), address.user.c_str(), address.password.c_str(),
                                address.database.c_str(), port, nullptr, CLIENT_FOUND_ROWS)) {
            const unsigned code = mysql_errno(handle_);
            const std::string cause = fmt::format("mysql {}: {}", code, mysql_error(handle_));
            if (code == ER_CON_COUNT_ERROR || code == ER_TOO_MANY_USER_CONNECTIONS || code == ER_USER_LIMIT_REACHED)
                throw TooManyConnections(cause);
            throw Unavailable(cause);
        }
        // A probe only shows that the login works. It gets no session settings and no watch.
        if (use == Use::Probe) return;
        // Starts before the first statement, so that the session's setup is watched as well.
        silence_watch_.emplace(handle_, address, mysql_thread_id(handle_));
        const int shortest_wait = mariadb_connection(handle_) ? 0 : 1;  // MySQL refuses 0
        Define(fmt::format(kSession, use == Use::WriteShared ? shortest_wait : kLockSeconds, Collation()));
        // Serializable makes plain reads take locks too, so what a job has read can't change
        // before it commits. Read committed locks fewer rows and gaps. Repeatable read gives
        // readers one consistent snapshot.
        const char* isolation = use == Use::Write                                  ? "serializable"
                                : use == Use::WriteRows || use == Use::WriteShared ? "read committed"
                                                                                   : "repeatable read";
        Define(fmt::format("set session transaction isolation level {}", isolation));
        // The server then refuses changes that don't pass through Change, which has its own check.
        if (use == Use::Read) Define("set session transaction read only");
        max_packet_bytes_ = Value<std::size_t>("select @@max_allowed_packet").value_or(max_packet_bytes_);
        // The query for the packet size isn't needed again, and its handle would count towards the
        // limit that all connections share.
        DropIdleStatements();
    } catch (...) {
        // The destructor doesn't run for an object whose constructor throws, so the same cleaning
        // up is done here.
        DropIdleStatements();
        silence_watch_.reset();
        mysql_close(handle_);
        throw;
    }
}

MysqlConnection::~MysqlConnection() {
    // mysql_close doesn't free the handles of statements, so they are closed first.
    for (const auto& [sql, statement] : statements_)
        if (statement) mysql_stmt_close(statement);
    // The watch uses handle_ and has to end before it is closed.
    silence_watch_.reset();
    mysql_close(handle_);
}

std::unique_ptr<Rows> MysqlConnection::Run(std::string_view sql, std::span<const Bound> values) {
    // The query must see the rows that have been appended before it.
    appended_.SendAll(send_together_);
    return std::make_unique<MysqlRows>(*this, sql, values);
}

std::int64_t MysqlConnection::Change(std::string_view sql, std::span<const Bound> values) try {
    if (use_ == Use::Read) throw std::logic_error("a change inside Read: it belongs into Write");
    appended_.SendAll(send_together_);
    Statement statement(*this, sql);
    statement.Execute(values);
    // Read while the statement is still borrowed; 0 if the server generated no id.
    last_id_ = static_cast<std::int64_t>(mysql_stmt_insert_id(statement.Handle()));
    return static_cast<std::int64_t>(mysql_stmt_affected_rows(statement.Handle()));
} catch (const TooLong& error) {
    // The first table that the statement names is the one that it changes. Some names begin with others.
    const auto limit = Value<std::int64_t>(
        "select character_maximum_length from information_schema.columns where table_schema=database() and "
        "column_name=? and locate(table_name, ?)>0 "
        "order by locate(table_name, ?), char_length(table_name) desc limit 1",
        error.column, sql, sql);
    // TooLong leaves loss_ alone, so the lookup can run in the same transaction. If it finds no
    // limit, the first error goes on unchanged.
    if (!limit) throw;
    const std::string max = std::to_string(*limit);
    throw base::Failure(base::codes::kInvalidParams,
                        fmt::format("\"{}\" is too long: at most {} characters", error.column, max),
                        base::OnPages("error.too_long").With("field", error.column).With("max", max), error.Cause());
}

void MysqlConnection::AppendRow(std::string_view sql, std::span<const Bound> values) {
    // A full statement fills no more than half a packet.
    const std::size_t most = max_packet_bytes_ / (2 * AppendedRows::kMaxInStatement);
    // Change sends the waiting rows first, so a large row doesn't overtake them.
    if (!sends_together_ || AppendedRows::BytesOf(values) > most) {
        Change(sql, values);
        return;
    }
    // A row that is only collected reaches no server, so a lost transaction would go unnoticed
    // here.
    RequireTransaction();
    // An error in this row may surface only later, in the Run, Change or Commit that sends it.
    appended_.Add(sql, values, send_together_);
}

void MysqlConnection::SendTogether(std::string_view sql, std::span<const Bound> values) try {
    // Uses Statement directly, since Change would start by sending the collected rows again.
    Statement(*this, sql).Execute(values);
} catch (const std::exception& error) {
    // The job may take it for the failure of another statement, and go on.
    if (loss_ == Loss::None) {
        // Later statements are then refused with this cause. A loss that Fail has already noted is
        // kept, as it says more about the connection.
        loss_ = Loss::Together;
        loss_cause_ = error.what();
    }
    throw;
}

// Sends plain text without values, for commands that bring no rows. It doesn't ask for an intact
// transaction, so that Leave can still roll back after a conflict.
void MysqlConnection::Define(std::string_view sql) {
    if (mysql_real_query(handle_, sql.data(), sql.size())) Fail(mysql_errno(handle_), mysql_error(handle_));
}

void MysqlConnection::RunScript(std::string_view sql) {
    const auto fail = [this] { Fail(mysql_errno(handle_), mysql_error(handle_)); };
    // Without this option the server rejects a text with more than one statement.
    if (mysql_set_server_option(handle_, MYSQL_OPTION_MULTI_STATEMENTS_ON)) fail();
    // Reports only an error of the first statement; those of the later ones come from
    // mysql_next_result.
    Define(sql);
    int next = 0;
    while (next == 0) {
        // Each result must be read or freed before the next command, or the client library reports
        // commands out of sync. No result is an error only where the statement has columns.
        if (MYSQL_RES* result = mysql_store_result(handle_)) mysql_free_result(result);
        else if (mysql_field_count(handle_) > 0) fail();
        // 0 means that another result follows, -1 that there is none, and more than 0 that a
        // statement failed, which ends the script.
        next = mysql_next_result(handle_);
    }
    if (next > 0) fail();
}

void MysqlConnection::Commit() {
    // The collected rows belong to this transaction and would miss it otherwise.
    appended_.SendAll(send_together_);
    try {
        Define("commit");
    } catch (const base::Error& error) {
        // If the link breaks during the commit, the server may or may not have carried it out.
        // Repeating the job could then apply it twice, so this case gets its own exception; other
        // errors go on as they are.
        if (loss_ != Loss::Broken) throw;
        loss_ = Loss::Unclear;
        throw UnclearCommit(error.Cause());
    }
}

void MysqlConnection::Leave() noexcept {
    // Rows not yet sent are part of what is given up; left here, they would slip into the next
    // transaction.
    appended_.Clear();
    if (IsBroken()) return;
    // The rollback ends a conflict, so the connection can serve the next job.
    loss_ = Loss::None;
    try {
        Define("rollback");
    } catch (const std::exception&) {
        // Without a confirmed rollback the old transaction may still be open, so the connection
        // must not be used again.
        loss_ = Loss::Broken;
    }
}

void MysqlConnection::RequireTransaction() const {
    // After a deadlock the server has already rolled back. A further statement would open a new
    // transaction, and a commit would then keep only the second half of the job.
    if (loss_ != Loss::None) throw Unavailable(loss_cause_);
}

// Both collations compare by code without padding, so 'a' and 'a ' differ, as in SQLite. The two
// servers have different names for this.
const char* MysqlConnection::Collation() const {
    return mariadb_connection(handle_) ? "utf8mb4_nopad_bin" : "utf8mb4_0900_bin";
}

// Never returns. Errors of a single statement, such as a duplicate key, leave loss_ alone, so the
// caller may handle them and go on in the same transaction. Lost links and conflicts are noted
// first and then thrown as Unavailable.
void MysqlConnection::Fail(unsigned code, const char* words) {
    std::string cause = fmt::format("mysql {}: {}", code, WithoutValue(words));
    if (code == ER_DUP_ENTRY || code == ER_DUP_ENTRY_WITH_KEY_NAME) throw DuplicateKey(std::move(cause));
    if (code == ER_NO_SUCH_TABLE) throw NoSuchTable(std::move(cause));
    // "Data too long for column 'word' at row 1" gives "word".
    if (code == ER_DATA_TOO_LONG) throw TooLong(TextBetween(words, "column '", "'"), std::move(cause));
    if (IsOutage(code)) throw Unavailable(std::move(cause));
    // Tested before IsConflict: a lost link needs a new connection, while a conflict needs only a
    // rollback.
    if (EndsConnection(code)) loss_ = Loss::Broken;
    else if (IsConflict(code)) loss_ = Loss::Conflict;
    else throw base::Error(base::codes::kInternal, std::string(kRefused), std::move(cause));
    // The server's limit of prepared statements is shared by everybody: make room before the job is repeated.
    if (code == ER_MAX_PREPARED_STMT_COUNT_REACHED) DropIdleStatements();
    // Kept for RequireTransaction, which repeats it for each later statement.
    loss_cause_ = std::move(cause);
    throw Unavailable(loss_cause_);
}

void MysqlConnection::DropIdleStatements() {
    std::erase_if(statements_, [](const auto& entry) {
        // Null stands for a statement that is running; its entry must stay.
        if (!entry.second) return false;
        mysql_stmt_close(entry.second);
        return true;
    });
}

}  // namespace storage
