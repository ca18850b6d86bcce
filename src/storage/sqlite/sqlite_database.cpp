#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <future>
#include <iterator>

#include "base/files/files.h"
#include "base/log/log.h"
#include "storage/callbacks.h"
#include "storage/database.h"
#include "storage/scope.h"
#include "storage/sqlite/sqlite_pool.h"
#include "storage/sqlite/sqlite_schema.h"
#include "storage/sqlite/sqlite_writer.h"

namespace storage {
namespace {

// The rows hold sessions and credentials. SQLite gives the files beside it ("-wal", "-shm") the mode and owner of the
// first.
// The mode is set by name: closing a descriptor of our own would drop the locks that SQLite holds on the file.
void KeepPrivate(const std::string& file) {
    if (base::MakeFile(file, O_RDWR).IsOpen()) return;
    if (errno != EEXIST) throw Unavailable(file + ": " + std::strerror(errno));
    for (const char* suffix : {"", "-wal", "-shm"}) {
        const std::string name = file + suffix;
        struct stat found {};
        if (stat(name.c_str(), &found) == 0 && (found.st_mode & 0077) != 0 && chmod(name.c_str(), 0600) != 0)
            base::log::Warning("{} can be read by other accounts: {}", name, std::strerror(errno));
    }
}

class SqliteDatabase final : public Database {
public:
    SqliteDatabase(const std::string& file, Contents contents)
        : file_(file),
          writer_(*this, file, contents, [this](EndedJobs ended) { Tell(std::move(ended)); }),
          readers_(file) {}
    ~SqliteDatabase() override { callbacks_.Finish(); }

    void RunWriteLater(Job work, Done done, Isolation isolation) override {
        Scope::RefuseNestedWrite();
        callbacks_.Expect();
        writer_.Add({.work = std::move(work), .done = std::move(done), .isLarge = isolation == Isolation::Large});
    }

    void Prepare(const std::vector<Table>& tables) override {
        WriteAndWait([&](SqliteConnection& connection) { PrepareSqlite(connection, tables); });
        std::vector<Table> with_full_text;
        std::ranges::copy_if(tables, std::back_inserter(with_full_text),
                             [](const Table& table) { return table.fullText.has_value(); });
        if (with_full_text.empty()) return;
        with_full_text_ = std::move(with_full_text);
        OpenFullTexts();
    }

    Database* FullTexts() override { return usable_full_texts_; }

    // The database goes on without them while their file can't be used, since all else is more important.
    void OpenFullTexts() override try {
        if (with_full_text_.empty()) return;
        if (full_texts_) PrepareFullTexts(*full_texts_);
        else full_texts_ = OpenDerived(FullTextFile(), [this](Database& opened) { PrepareFullTexts(opened); });
        readers_.Attach(FullTextFile());
        usable_full_texts_ = full_texts_.get();
        if (!std::exchange(full_texts_failure_, "").empty()) base::log::Info("{} can be used again", FullTextFile());
    } catch (const base::Error& error) {
        usable_full_texts_ = nullptr;
        full_texts_.reset();
        if (error.Cause() == std::exchange(full_texts_failure_, error.Cause())) return;
        base::log::Error("Nothing can be searched by its words while {} can't be used: {}", FullTextFile(),
                         error.Cause());
    }

    void ResetFullTexts() override {
        SqliteConnection(FullTextFile(), SqliteConnection::Use::Write).Reset();
        PrepareFullTexts(*full_texts_);
    }

    void BackUp(const std::filesystem::path& file) override {
        const base::File copy = base::MakeFile(file, O_RDONLY);
        if (!copy.IsOpen()) base::FailOnFile("can't make", file, errno);
        // Those that read may write no other file either.
        SqliteConnection connection(file_, SqliteConnection::Use::Write);
        const Bound to[] = {file.native()};
        connection.Run("vacuum into ?", to)->Next();
        // SQLite leaves the copy in the system's cache.
        if (::fsync(copy.Number()) != 0) base::FailOnFile("can't store", file, errno);
    }

protected:
    void RunRead(const Job& job) override {
        if (Connection* open = Scope::Of(*this)) return job(*open);
        SqlitePool::PooledConnection connection(readers_);
        const Scope scope(*this, *connection, false);
        const Snapshot snapshot(*connection);
        job(*connection);
    }

    void RunWrite(const Job& job, Isolation isolation) override { WriteAndWait(job, isolation == Isolation::Large); }

private:
    // All reads of one job see the same state.
    struct Snapshot {
        explicit Snapshot(SqliteConnection& connection) : connection(connection) { connection.Control("begin"); }
        ~Snapshot() { connection.Leave(); }
        Snapshot(const Snapshot&) = delete;
        SqliteConnection& connection;
    };

    void PrepareFullTexts(Database& full_texts) const {
        full_texts.Write([&](Connection& connection) { storage::PrepareFullTexts(connection, with_full_text_); });
    }

    std::string FullTextFile() const {
        return std::filesystem::path(file_).replace_extension().native() + "_search.db";
    }

    // To wake a thread costs more than many of these calls, so each gets some of them.
    void Tell(EndedJobs ended) {
        constexpr std::size_t kEach = 16;
        EndedJobs some;
        const auto post = [&] {
            if (some.empty()) return;
            const std::size_t count = some.size();
            callbacks_.Post([jobs = std::make_shared<EndedJobs>(std::exchange(some, {}))] { TellEach(*jobs); }, count);
        };
        for (EndedJob& one : ended) {
            if (one.job.isAwaited) {
                one.job.done(one.failure);
                continue;
            }
            some.push_back(std::move(one));
            if (some.size() == kEach) post();
        }
        post();
    }

    static void TellEach(EndedJobs& ended) {
        for (EndedJob& one : ended) {
            try {
                one.job.done(one.failure);
            } catch (const std::exception& error) {
                base::log::Error("A call after a write failed: {}", error.what());
            }
            one = {};
        }
    }

    void WriteAndWait(const std::function<void(SqliteConnection&)>& work, bool is_large = false) {
        Scope::RefuseNestedWrite();
        std::promise<void> over;
        auto waiting = over.get_future();
        writer_.Add({std::ref(work),
                     [&over](std::exception_ptr failure) {
                         // Setting it lets the caller go on and destroy its promise, so this thread keeps it until
                         // then.
                         auto mine = std::move(over);
                         failure ? mine.set_exception(std::move(failure)) : mine.set_value();
                     },
                     true, is_large});
        waiting.get();
    }

    const std::string file_;
    std::vector<Table> with_full_text_;
    std::unique_ptr<Database> full_texts_;
    std::atomic<Database*> usable_full_texts_ = nullptr;
    std::string full_texts_failure_;  // of the last try
    Callbacks callbacks_{16};
    SqliteWriter writer_;
    SqlitePool readers_;
};

}  // namespace

std::unique_ptr<Database> OpenSqlite(const std::string& file, Contents contents) {
    // Its statistics of memory would take one lock for all threads at every allocation. Refused once SQLite is in use.
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    KeepPrivate(file);
    return std::make_unique<SqliteDatabase>(file, contents);
}

std::unique_ptr<Database> OpenDerived(const std::string& file, const std::function<void(Database&)>& prepare) try {
    auto database = OpenSqlite(file, Contents::Derived);
    prepare(*database);
    return database;
} catch (const Damaged& damage) {
    return MakeDerivedAnew(file, prepare, damage);
}

std::unique_ptr<Database> MakeDerivedAnew(const std::string& file, const std::function<void(Database&)>& prepare,
                                          const Damaged& damage) {
    base::log::Error("The damaged file {} is made anew: {}", file, damage.Cause());
    std::error_code ignored;  // then it can't be opened either
    for (const char* suffix : {"", "-wal", "-shm"}) std::filesystem::remove(file + suffix, ignored);
    auto database = OpenSqlite(file, Contents::Derived);
    prepare(*database);
    return database;
}

}  // namespace storage
