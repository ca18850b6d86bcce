/*
 * Runs SQL on one SQLite handle and looks after the write-ahead log and the file below it. SQL
 * text becomes a Statement, which takes its prepared handle out of the cache and gives it up at
 * its end; Run keeps one inside the rows it returns, while Change and Control finish with theirs
 * before they return. Failures that reach Check are noted for MayBeUnsound and turned into
 * exceptions by Throw. Change needs an open transaction, so Begin comes before it and Commit or
 * Leave after it.
 */
#include "storage/sqlite/sqlite_connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "base/log/log.h"
#include "base/text/characters.h"
#include "base/text/search.h"
#include "storage/database.h"
#include "storage/sqlite/sqlite_log_file.h"

namespace storage {
namespace {

constexpr int kBusyMilliseconds = 10'000;
constexpr std::size_t kMaxStatements = 256;
constexpr int kReadersTimeoutMs = 100;
constexpr int kFlush = SQLITE_SYNC_NORMAL | SQLITE_SYNC_DATAONLY;
constexpr int kUnflushed = 4 << 20;
// The part of SQLite's index of the log that all processes share, and where it says how many pages are in the database
// file already: see "WAL-mode File Format" in its documentation.
constexpr int kSharedPart = 32768;
constexpr int kMovedAt = 96;

[[noreturn]] void Throw(int result, std::string_view words) {
    std::string cause = fmt::format("sqlite {}: {}", result, words);
    // Duplicates have to be told apart before the switch, which sees no more than the primary
    // code: SQLITE_CONSTRAINT_UNIQUE is 2067 and SQLITE_CONSTRAINT_NOTNULL 1299, and `& 0xff`
    // makes 19, SQLITE_CONSTRAINT, of both.
    if (result == SQLITE_CONSTRAINT_UNIQUE || result == SQLITE_CONSTRAINT_PRIMARYKEY ||
        result == SQLITE_CONSTRAINT_ROWID)
        throw DuplicateKey(std::move(cause));
    switch (result & 0xff) {
        case SQLITE_ERROR:
        case SQLITE_CONSTRAINT:
        case SQLITE_MISMATCH:
        case SQLITE_MISUSE:
        case SQLITE_RANGE:
        case SQLITE_TOOBIG:
        case SQLITE_READONLY: throw base::Error(base::codes::kInternal, std::string(kRefused), std::move(cause));
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB: throw Damaged(std::move(cause));
        // Locks held too long, a full disk and I/O errors end up here.
        default: throw Unavailable(std::move(cause));
    }
}

// In place of SQLite's own lower(), which knows only ASCII letters: lists are searched with it. Accents may be
// characters of their own in names that were stored long ago or come from elsewhere.
void Lower(sqlite3_context* context, int /*count*/, sqlite3_value** values) {
    // The text is asked for before its length, since this call may convert the value and
    // sqlite3_value_bytes then counts the converted bytes.
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(values[0]));
    if (!text) return sqlite3_result_null(context);
    const std::string lower =
        base::LowerUnicode(base::Composed({text, static_cast<std::size_t>(sqlite3_value_bytes(values[0]))}));
    sqlite3_result_text(context, lower.data(), static_cast<int>(lower.size()), SQLITE_TRANSIENT);
}

// In place of SQLite's own, which compares a long text at every place of another one.
void Instr(sqlite3_context* context, int /*count*/, sqlite3_value** values) {
    const auto text_of = [](sqlite3_value* value) {
        const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
        return std::string_view(text, static_cast<std::size_t>(sqlite3_value_bytes(value)));
    };
    // Without a result set, the function returns NULL.
    if (sqlite3_value_type(values[0]) == SQLITE_NULL || sqlite3_value_type(values[1]) == SQLITE_NULL) return;
    const std::string_view text = text_of(values[0]);
    const std::size_t place = base::Find(text, text_of(values[1]));
    // Find counts bytes from 0, SQL counts characters from 1. In "äb" the "b" is at byte 2 with
    // one character before it, so the result is 2; 0 means not found.
    std::int64_t characters = 0;
    if (place != text.npos) base::ForEachCharacter(text.substr(0, place), [&](std::string_view) { ++characters; });
    sqlite3_result_int64(context, place == text.npos ? 0 : characters + 1);
}

}  // namespace

// A prepared statement, borrowed from the cache while it runs.
class SqliteConnection::Statement {
public:
    Statement(SqliteConnection& connection, std::string_view sql) : connection_(connection) {
        auto& cache = connection.statements_;
        auto place = cache.find(sql);
        if (place != cache.end()) handle_ = std::exchange(place->second, nullptr);
        if (!handle_)
            connection.Check(sqlite3_prepare_v3(connection.handle_, sql.data(), static_cast<int>(sql.size()),
                                                SQLITE_PREPARE_PERSISTENT, &handle_, nullptr));
        // SQLite prepares blank text or a mere comment without an error, but gives no handle for
        // it.
        if (!handle_) throw std::logic_error("an empty SQL statement");
        // Only now: an entry for what can't be prepared would count as running for good.
        if (place == cache.end()) {
            // At 256 texts the idle ones go all at once; no order of use is kept.
            if (cache.size() >= kMaxStatements) connection.DropIdleStatements();
            place = cache.emplace(sql, nullptr).first;
        }
        slot_ = &place->second;
    }
    ~Statement() {
        // A reset returns the last step's failure once more, which Step has reported already. The
        // bindings are cleared because they may point to texts of the caller that are about to go.
        sqlite3_reset(handle_);
        sqlite3_clear_bindings(handle_);
        // When the same text ran twice at once, the first to end has filled the slot, and the
        // other one is finalized.
        if (*slot_) sqlite3_finalize(handle_);
        else *slot_ = handle_;
    }
    Statement(const Statement&) = delete;

    // With SQLITE_STATIC as `keep` the texts must outlive the run, as they do in Change.
    // SqliteRows passes SQLITE_TRANSIENT, since its rows are read after the caller's values may be
    // gone.
    void Bind(std::span<const Bound> values, sqlite3_destructor_type keep) {
        if (static_cast<int>(values.size()) != sqlite3_bind_parameter_count(handle_))
            throw std::logic_error(fmt::format("{} values for \"{}\"", values.size(), sqlite3_sql(handle_)));
        int place = 0;
        for (const Bound& value : values) connection_.Check(BindOne(++place, value, keep));
    }

    bool Step() {
        const int result = sqlite3_step(handle_);
        if (result == SQLITE_ROW) return true;
        // Check throws here, so false means that the statement has run to its end.
        if (result != SQLITE_DONE) connection_.Check(result);
        return false;
    }

    sqlite3_stmt* Handle() const { return handle_; }

private:
    int BindOne(int place, const Bound& value, sqlite3_destructor_type keep) {
        if (const auto* integer = std::get_if<std::int64_t>(&value))
            return sqlite3_bind_int64(handle_, place, *integer);
        if (const auto* real = std::get_if<double>(&value)) return sqlite3_bind_double(handle_, place, *real);
        if (const auto* text = std::get_if<std::string_view>(&value))
            // A null pointer would be stored as NULL.
            return sqlite3_bind_text64(handle_, place, text->data() ? text->data() : "", text->size(), keep,
                                       SQLITE_UTF8);
        if (const auto* time = std::get_if<base::Time>(&value); time && *time != base::Time{}) {
            const std::string& text = connection_.TextOf(*time);
            // Copied whatever `keep` says: TextOf returns its one shared string, which a different
            // time in the same statement overwrites.
            return sqlite3_bind_text64(handle_, place, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
        }
        return sqlite3_bind_null(handle_, place);
    }

    SqliteConnection& connection_;
    sqlite3_stmt** slot_ = nullptr;
    sqlite3_stmt* handle_ = nullptr;
};

class SqliteConnection::SqliteRows final : public Rows {
public:
    SqliteRows(SqliteConnection& connection, std::string_view sql, std::span<const Bound> values)
        : statement_(connection, sql) {
        statement_.Bind(values, SQLITE_TRANSIENT);
    }

    bool Next() override { return !ended_ && !(ended_ = !statement_.Step()); }
    bool IsNull(int column) const override { return sqlite3_column_type(statement_.Handle(), column) == SQLITE_NULL; }
    std::int64_t Integer(int column) const override { return sqlite3_column_int64(statement_.Handle(), column); }
    double Real(int column) const override { return sqlite3_column_double(statement_.Handle(), column); }
    std::string Text(int column) const override { return std::string(View(column)); }
    base::Time Time(int column) const override { return base::TimeFromText(View(column)); }

private:
    // The view points into SQLite's memory and is good until the next step at most, so callers get
    // a value made from it. NULL gives an empty view; IsNull tells it from an empty text.
    std::string_view View(int column) const {
        const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.Handle(), column));
        if (!text) return {};
        return {text, static_cast<std::size_t>(sqlite3_column_bytes(statement_.Handle(), column))};
    }

    Statement statement_;
    bool ended_ = false;  // one step more would run the statement again
};

SqliteConnection::SqliteConnection(const std::string& file, Use use, const std::string& beside)
    : file_(file), beside_(beside), use_(use) {
    // Without SQLITE_OPEN_CREATE the file must exist already. SQLite usually gives a handle even
    // when opening fails, and Check needs it for the message.
    const int opened = sqlite3_open_v2(file.c_str(), &handle_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX,
                                       use == Use::Write ? VfsWithGatheredLog() : nullptr);
    try {
        if (!handle_) Throw(SQLITE_NOMEM, "out of memory");
        // Without extended codes Throw could not recognize duplicates.
        sqlite3_extended_result_codes(handle_, 1);
        Check(opened);
        sqlite3_busy_timeout(handle_, kBusyMilliseconds);
        constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
        Check(sqlite3_create_function_v2(handle_, "lower", 1, kFlags, nullptr, Lower, nullptr, nullptr, nullptr));
        Check(sqlite3_create_function_v2(handle_, "instr", 2, kFlags, nullptr, Instr, nullptr, nullptr, nullptr));
        if (use == Use::Write) {
            Define("pragma journal_mode=wal");
            // A commit is only written. The SqliteFlusher flushes it.
            Define("pragma synchronous=normal");
            // SQLite's automatic checkpoint is such a hook itself, and a connection has just one.
            // So this also ends automatic checkpoints here, and setting `wal_autocheckpoint` later
            // would stop the page count.
            sqlite3_wal_hook(
                handle_,
                [](void* pages, sqlite3*, const char*, int now) {
                    *static_cast<int*>(pages) = now;
                    return SQLITE_OK;
                },
                &log_pages_);
            // 64 MiB: a log file that has grown beyond this is cut back to it when the log begins
            // anew.
            Define("pragma journal_size_limit=67108864");
            // A negative size is in KiB, so this is 8 MiB, and 1 MiB for a reader.
            Define("pragma cache_size=-8192");
        } else {
            if (!beside.empty()) Attach(beside);
            Define("pragma query_only=on");
            Define("pragma cache_size=-1024");
        }
    } catch (...) {
        sqlite3_close(handle_);
        throw;
    }
}

// Without that file all else can still be read.
void SqliteConnection::Attach(const std::string& beside) try {
    const Bound name[] = {std::string_view(beside)};
    // Run merely prepares and binds; the file is attached by Next.
    Run("attach ? as beside", name)->Next();
} catch (const base::Error& error) {
    base::log::Error("{} can't be read: {}", beside, error.Cause());
}

SqliteConnection::~SqliteConnection() {
    // sqlite3_close refuses while there are unfinalized statements, so these go first. Rows must
    // be destroyed before their connection, since they give their handle back to this cache.
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    sqlite3_close(handle_);
}

// Keeps the last text. At first base::Time{} is paired with an empty text, which nobody gets to
// see because BindOne stores that time as NULL.
const std::string& SqliteConnection::TextOf(base::Time time) {
    if (time != last_time_) last_time_text_ = base::TimeText(time);
    last_time_ = time;
    return last_time_text_;
}

std::unique_ptr<Rows> SqliteConnection::Run(std::string_view sql, std::span<const Bound> values) {
    return std::make_unique<SqliteRows>(*this, sql, values);
}

std::int64_t SqliteConnection::Change(std::string_view sql, std::span<const Bound> values) {
    if (use_ == Use::Read) throw std::logic_error("a change inside Read: it belongs into Write");
    RequireTransaction();  // else the statement would be committed by itself, as half of a job
    Statement statement(*this, sql);
    statement.Bind(values, SQLITE_STATIC);
    // Rows of a `returning` clause are passed over.
    while (statement.Step()) {
    }
    // Counts for insert, update and delete; after another kind of statement SQLite still gives the
    // count of the last of those.
    return sqlite3_changes64(handle_);
}

std::int64_t SqliteConnection::LastId() { return sqlite3_last_insert_rowid(handle_); }

// One step is enough for statements that return no rows, such as `begin` and `savepoint`. The
// handle stays cached for the next time.
void SqliteConnection::Control(std::string_view sql) { Statement(*this, sql).Step(); }

// The count runs on from the opening of the connection, since the last argument doesn't reset it.
// It means something only as a difference between two calls.
int SqliteConnection::EarlyPages() const {
    int pages = 0;
    int highest = 0;
    sqlite3_db_status(handle_, SQLITE_DBSTATUS_CACHE_SPILL, &pages, &highest, 0);
    return pages;
}

void SqliteConnection::Begin(Undo undo) {
    if (undo != undo_) Define(undo == Undo::Parts ? "pragma cache_spill=off" : "pragma cache_spill=on");
    undo_ = undo;
    Control("begin immediate");
    early_pages_ = EarlyPages();
    has_failed_ = false;
}

// With 12 early pages at Begin and 15 now, three belong to this transaction. That matters once a
// statement has failed, because SQLite then undoes that part by itself.
bool SqliteConnection::MayBeUnsound() const { return has_failed_ && EarlyPages() != early_pages_; }

void SqliteConnection::Commit() {
    const GatheredCommit gathered(handle_);
    Control("commit");
}

// SQLITE_ABORT_ROLLBACK falls to the default case of Throw, so callers get Unavailable.
void SqliteConnection::RequireTransaction() const {
    if (!InTransaction()) Throw(SQLITE_ABORT_ROLLBACK, "the transaction was lost");
}

// Destructors call this, as that of Snapshot does, so a failure is logged and not thrown.
void SqliteConnection::Leave() noexcept {
    try {
        if (InTransaction()) Control("rollback");
    } catch (const std::exception& error) {
        base::log::Error("storage: leaving a transaction: {}", error.what());
    }
}

// A busy result isn't logged, as readers cause it in normal use, and pages may have been moved all
// the same. On other failures SQLite may leave -1 as the count, which becomes 0.
SqliteConnection::Moved SqliteConnection::Checkpoint(int mode) {
    sqlite3_busy_timeout(handle_, kReadersTimeoutMs);
    int pages = 0;
    const int result = sqlite3_wal_checkpoint_v2(handle_, nullptr, mode, nullptr, &pages);
    if (result != SQLITE_OK && (result & 0xff) != SQLITE_BUSY)
        base::log::Error("storage: moving changes into the file: {}", sqlite3_errmsg(handle_));
    sqlite3_busy_timeout(handle_, kBusyMilliseconds);
    return {result == SQLITE_OK, std::max(pages, 0), result == SQLITE_IOERR_FSYNC};
}

void SqliteConnection::ForgetWhatWasMoved() {
    sqlite3_file* file = File();
    void volatile* shared = nullptr;
    // The 0 before `&shared` asks for no new index: if there is none, the call succeeds with a
    // null pointer, hence both checks.
    if (!file || file->pMethods->xShmMap(file, 0, kSharedPart, 0, &shared) != SQLITE_OK || !shared)
        throw Unavailable("the index of the log can't be read");
    *reinterpret_cast<volatile std::uint32_t*>(static_cast<volatile char*>(shared) + kMovedAt) = 0;
}

void SqliteConnection::EmptyLog() {
    sqlite3_busy_timeout(handle_, kReadersTimeoutMs);
    const int result = sqlite3_wal_checkpoint_v2(handle_, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    sqlite3_busy_timeout(handle_, kBusyMilliseconds);
    // Comes after the timeout is set back, else a throw would leave the connection with the short
    // one.
    if (const int kind = result & 0xff; kind != SQLITE_BUSY && kind != SQLITE_FULL) Check(result);
}

// The main database's file, or null if SQLite has none open. FlushFile takes null as success and
// FlushOften does nothing, but ForgetWhatWasMoved throws.
sqlite3_file* SqliteConnection::File() {
    sqlite3_file* file = nullptr;
    const int result = sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_FILE_POINTER, static_cast<void*>(&file));
    return result == SQLITE_OK && file && file->pMethods ? file : nullptr;
}

bool SqliteConnection::FlushFile() {
    sqlite3_file* file = File();
    return !file || file->pMethods->xSync(file, kFlush) == SQLITE_OK;
}

void SqliteConnection::FlushOften() {
    sqlite3_file* file = File();
    if (!file) return;
    // SQLite has the same methods for all its files.
    static const sqlite3_io_methods& usual = *file->pMethods;
    // The usual table serves other files too, so a copy is changed and this one file is pointed to
    // it. Both statics are set up on the first call, before the pointer is replaced, so `usual`
    // keeps meaning SQLite's own methods.
    static const sqlite3_io_methods often = [] {
        sqlite3_io_methods methods = usual;
        methods.xWrite = [](sqlite3_file* written, const void* data, int size, sqlite3_int64 offset) {
            // Counted per thread, not per file, which needs no lock. With pages of 4096 bytes the
            // 1024th write reaches 4,194,304 and flushes; then the count starts at 0 again.
            thread_local int unflushed = 0;
            const int result = usual.xWrite(written, data, size, offset);
            if (result != SQLITE_OK || (unflushed += size) < kUnflushed) return result;
            unflushed = 0;
            // A failed flush becomes the result of the write, so a checkpoint stops there and can
            // report isRefused.
            return usual.xSync(written, kFlush);
        };
        return methods;
    }();
    file->pMethods = &often;
}

void SqliteConnection::Reset() {
    // While this is set, vacuum leaves an empty database and doesn't copy the old content. It
    // can't run inside a transaction.
    Check(sqlite3_db_config(handle_, SQLITE_DBCONFIG_RESET_DATABASE, 1, 0));
    Define("vacuum");
    Check(sqlite3_db_config(handle_, SQLITE_DBCONFIG_RESET_DATABASE, 0, 0));
}

// Unlike Statement, this takes several statements separated by semicolons, binds no values and
// drops any rows.
void SqliteConnection::Define(const std::string& sql) {
    Check(sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr));
}

void SqliteConnection::Check(int result) const {
    if (result == SQLITE_OK) return;
    // Set before the throw, for MayBeUnsound to find even when the caller catches the exception
    // and goes on.
    has_failed_ = true;
    std::string words = sqlite3_errmsg(handle_);
    // SQLite's plain message for this failure doesn't say which file it was.
    if (words == sqlite3_errstr(SQLITE_CANTOPEN)) words += " " + file_;
    Throw(result, words);
}

void SqliteConnection::DropIdleStatements() {
    std::erase_if(statements_, [](const auto& entry) {
        // Null marks a running statement, which will write through its pointer to this entry when
        // it ends.
        if (!entry.second) return false;
        sqlite3_finalize(entry.second);
        return true;
    });
}

}  // namespace storage
