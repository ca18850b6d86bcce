#pragma once

#include <sqlite3.h>

#include <string>
#include <string_view>
#include <unordered_map>

#include "storage/connection.h"

namespace storage {

// One open SQLite file handle with its prepared statements; one thread at a time uses it.
class SqliteConnection final : public Connection {
public:
    enum class Use { Read, Write };
    // With the name of a second file, its tables can be read beside those of the first.
    SqliteConnection(const std::string& file, Use use, const std::string& beside = {});
    ~SqliteConnection() override;
    SqliteConnection(const SqliteConnection&) = delete;

    std::unique_ptr<Rows> Run(std::string_view sql, std::span<const Bound> values) override;
    std::int64_t Change(std::string_view sql, std::span<const Bound> values) override;
    std::int64_t LastId() override;
    bool IsSqlite() const override { return true; }

    // Begins a transaction that changes something. When it changes many pages, SQLite writes some to the log early, and
    // changes them there. But when it then undoes a part of the transaction, it forgets that, and a restart after a
    // kill drops this commit and all later ones. So a transaction of which parts may be undone keeps its pages in
    // memory.
    enum class Undo { All, Parts };
    void Begin(Undo undo);
    // Whether that may have happened to this transaction all the same, since one of its statements has failed.
    bool MayBeUnsound() const;
    void Commit();
    // For savepoints and transactions that only read.
    void Control(std::string_view sql);
    // `mode` is one of SQLITE_CHECKPOINT_...; it never waits long for a slow reader.
    struct Moved {
        bool isDone = false;     // no other connection or the disk kept it from that
        int pages = 0;           // of the log that are in the database file by now
        bool isRefused = false;  // the disk has failed to flush
    };
    Moved Checkpoint(int mode);
    // Makes the next checkpoint move all of the log, also what is in the database file already. While others have the
    // file open, SQLite would go by what earlier processes have noted for them.
    void ForgetWhatWasMoved();
    // Moves the log into the database file and makes it empty. Readers and a full disk may keep some of it: the next
    // checkpoints move that. Throws when the disk refuses it otherwise.
    void EmptyLog();
    // Flushes the database file, which SQLite does only at a checkpoint that moves all of the log. False when the disk
    // fails to.
    bool FlushFile();
    // From now on the database file is flushed after every few megabytes that are written to it. Else the disk would
    // get gigabytes at once when a long read ends, and all flushes of logs would wait for them.
    void FlushOften();
    // The length of the write-ahead log after this connection's last commit.
    int LogPages() const { return log_pages_; }
    // Makes the file an empty database, also when it is damaged. Others may have it open.
    void Reset();
    // The further file that was to be attached.
    const std::string& Beside() const { return beside_; }
    // Pragmas and table definitions: statements that are not worth keeping.
    void Define(const std::string& sql);
    // SQLite gives up the whole transaction by itself when, for instance, the disk is full.
    bool InTransaction() const { return sqlite3_get_autocommit(handle_) == 0; }
    void RequireTransaction() const;
    // Rolls back the transaction, if there is still one.
    void Leave() noexcept;

private:
    struct TextHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    // Null while the statement runs. The same text run once more in the meantime gets a statement of its own.
    using Cache = std::unordered_map<std::string, sqlite3_stmt*, TextHash, std::equal_to<>>;

    class Statement;
    class SqliteRows;

    void Attach(const std::string& beside);
    sqlite3_file* File();
    void Check(int result) const;
    void DropIdleStatements();
    const std::string& TextOf(base::Time time);
    int EarlyPages() const;

    sqlite3* handle_ = nullptr;
    Cache statements_;
    int log_pages_ = 0;
    Undo undo_ = Undo::All;
    int early_pages_ = 0;              // before this transaction
    mutable bool has_failed_ = false;  // a statement of this transaction
    base::Time last_time_{};           // rows that are written together mostly have the same times
    std::string last_time_text_;
    const std::string file_;
    const std::string beside_;
    const Use use_;
};

}  // namespace storage
