#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "base/error.h"
#include "storage/connection.h"

namespace storage {

// One fixed text for each kind of failure, whatever the driver says; the driver's message is the cause.
inline constexpr std::string_view kNoRow = "no row";
inline constexpr std::string_view kDuplicateKey = "duplicate key";
inline constexpr std::string_view kUnavailable = "database unavailable";  // locked, full, broken or out of reach
inline constexpr std::string_view kRefused = "database refused the statement";

// Thrown when a unique index is violated, so that callers can handle it.
class DuplicateKey : public base::Error {
public:
    explicit DuplicateKey(std::string cause)
        : base::Error(base::codes::kInternal, std::string(kDuplicateKey), std::move(cause)) {}
};

// An outage: nothing is wrong with the job itself, and it may succeed later.
class Unavailable : public base::Error {
public:
    explicit Unavailable(std::string cause)
        : base::Error(base::codes::kInternal, std::string(kUnavailable), std::move(cause)) {}
};

// The file of a SQLite database holds something else.
class Damaged : public Unavailable {
public:
    using Unavailable::Unavailable;
};

// The connection ended during the commit. Only the rows can tell whether the transaction happened.
class UnclearCommit : public Unavailable {
public:
    using Unavailable::Unavailable;
};

// MySQL lacks a table that the statement names. The transaction goes on.
class NoSuchTable : public base::Error {
public:
    explicit NoSuchTable(std::string cause)
        : base::Error(base::codes::kInternal, std::string(kRefused), std::move(cause)) {}
};

// Thrown by a write job on MySQL that can't go on without these tables. Creating a table would commit the job's
// transaction, so the job is undone, the tables are prepared, and the job runs again.
class TablesNeeded : public Unavailable {
public:
    TablesNeeded(std::vector<Table> tables, std::string cause)
        : Unavailable(std::move(cause)), tables(std::move(tables)) {}
    std::vector<Table> tables;
};

// What a write sees of others on MySQL. SQLite has one writer, so there only `Large` makes a difference.
enum class Isolation {
    Serializable,   // as if transactions ran one after the other
    ReadCommitted,  // it locks only the rows that it changes, and each statement sees what is committed by then
    // For a job that only inserts rows of its own: `WriteLater` commits it in one transaction with others like it. When
    // one of them fails or would have to wait, each gets a transaction of its own.
    Shared,
    // ReadCommitted for a job that writes megabytes: on SQLite others pass those that wait.
    Large,
};

class Database {
public:
    using Job = std::function<void(Connection&)>;
    using Done = std::function<void(std::exception_ptr)>;

    virtual ~Database() = default;

    // Reads what is committed, in the caller's thread, never waiting for writers. Returns what `work` returns. Inside a
    // write job it reads that job's own transaction.
    template <class Work>
    auto Read(Work&& work) {
        return Carry(work, [this](const Job& job) { RunRead(job); });
    }

    // One transaction: when this returns it is durable; when it throws anything but UnclearCommit, nothing of it
    // happened. `work` may run again after a deadlock, so it changes nothing but the database, and it never waits for
    // anything else. A write inside a write throws std::logic_error.
    template <class Work>
    auto Write(Work&& work, Isolation isolation = Isolation::Serializable) {
        return Carry(work, [&](const Job& job) { Commit(job, isolation); });
    }

    // The same without waiting. `done` is called once, on another thread, with the failure or nothing. The database's
    // destructor waits until every `done` has returned.
    void WriteLater(Job work, Done done, Isolation isolation = Isolation::Serializable);

    // Creates what is missing of tables, columns and indexes, in one transaction where the database can; drops nothing
    // but an index that has another meaning now. A unique index that old duplicates prevent is logged and left out.
    virtual void Prepare(const std::vector<Table>& tables) = 0;

    // Where the full-text indexes of prepared tables lie: on SQLite in a file of their own, so that nobody waits while
    // words are sorted. `Read` sees them beside its own tables. Null when there are none, as always on MySQL, or while
    // the file can't be used.
    virtual Database* FullTexts() { return nullptr; }
    // Tries again to use that file. For one thread at a time.
    virtual void OpenFullTexts() {}
    // Makes them anew, without any row. Call when they turn out to be damaged.
    virtual void ResetFullTexts() {}

    // Writes a whole copy of a database that is a file of this machine, while it is in use. MySQL has tools of its own.
    virtual void BackUp(const std::filesystem::path& /*file*/) { base::ThrowInternal("only SQLite can be copied"); }

    // Set at start, before other threads use the database. SQLite is never split.
    void SetSplitting(Splitting splitting) { splitting_ = splitting; }
    Splitting GetSplitting() const { return splitting_; }

protected:
    virtual void RunRead(const Job& job) = 0;
    virtual void RunWrite(const Job& job, Isolation isolation) = 0;
    virtual void RunWriteLater(Job work, Done done, Isolation isolation) = 0;

private:
    using Calls = std::vector<std::function<void()>>;
    static Calls RunJob(const Job& job, Connection& connection);
    void Commit(const Job& job, Isolation isolation);

    template <class Work, class Runner>
    static auto Carry(Work& work, Runner&& run) {
        using Result = std::invoke_result_t<Work&, Connection&>;
        if constexpr (std::is_void_v<Result>) {
            run([&](Connection& connection) { work(connection); });
        } else {
            std::optional<Result> result;
            run([&](Connection& connection) { result.emplace(work(connection)); });
            return std::move(*result);
        }
    }

    Splitting splitting_;
};

// What can be had again from elsewhere may be lost: a disk that refuses it only fails the writes, as Damaged.
enum class Contents { Original, Derived };
// The file is made with mode 0600 when missing.
std::unique_ptr<Database> OpenSqlite(const std::string& file, Contents contents = Contents::Original);

// A file whose contents can be had again. `prepare` makes its tables; when the file turns out to be damaged, it is made
// anew.
std::unique_ptr<Database> OpenDerived(const std::string& file, const std::function<void(Database&)>& prepare);
// The same for one that was damaged when it was used. Nobody may have it open.
std::unique_ptr<Database> MakeDerivedAnew(const std::string& file, const std::function<void(Database&)>& prepare,
                                          const Damaged& damage);

struct MysqlAddress {
    std::string host;
    std::string port;
    std::string database;
    std::string user;
    std::string password;
};
std::unique_ptr<Database> OpenMysql(const MysqlAddress& address);

// The further databases over which projects are spread.
class Shards {
public:
    virtual ~Shards() = default;
    // May be the main database.
    virtual Database& OfProject(const std::string& project) = 0;
    // Without the main database.
    virtual std::vector<Database*> All() = 0;
};

// The databases of this installation. Everything that belongs to a project asks for its database here.
class Databases {
public:
    explicit Databases(std::unique_ptr<Database> main) : main_(std::move(main)) {}

    // Called at start, before other threads use the databases.
    void SetShards(std::unique_ptr<Shards> shards) { shards_ = std::move(shards); }

    Database& Main() { return *main_; }
    // The database that holds the project's runs, with all that their transactions write. May throw Unavailable.
    Database& OfProject(const std::string& project) { return shards_ ? shards_->OfProject(project) : *main_; }
    // The main one first. They don't change while the process lives.
    std::vector<Database*> All();

private:
    std::unique_ptr<Database> main_;
    std::unique_ptr<Shards> shards_;
};

}  // namespace storage
