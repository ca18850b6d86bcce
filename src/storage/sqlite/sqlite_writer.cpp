#include "storage/sqlite/sqlite_writer.h"

#include <algorithm>
#include <utility>

#include "storage/scope.h"

namespace storage {
namespace {

// The first callers of a transaction wait for the last, so it takes a part of those who wait.
constexpr std::size_t kParts = 4;
constexpr std::size_t kAtLeast = 32;

std::optional<SqliteJob> TakeFrom(std::deque<SqliteJob>& queue) {
    if (queue.empty()) return std::nullopt;
    SqliteJob job = std::move(queue.front());
    queue.pop_front();
    return job;
}

}  // namespace

SqliteWriter::SqliteWriter(const Database& database, const std::string& file, Contents contents,
                           std::function<void(EndedJobs)> tell)
    : database_(database),
      tell_(std::move(tell)),
      connection_(file, SqliteConnection::Use::Write),
      checkpoints_(file, contents),
      flusher_(file, contents, tell_, [this] { OnFlushBegins(); }),
      thread_([this] {
          while (Wait()) Transact();
      }) {}

SqliteWriter::~SqliteWriter() {
    {
        const std::lock_guard lock(mutex_);
        closing_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

void SqliteWriter::Add(SqliteJob job) {
    {
        const std::lock_guard lock(mutex_);
        std::deque<SqliteJob>& queue = job.isLarge ? large_ : queue_;
        queue.push_back(std::move(job));
        if (queue.size() > 1) return;
    }
    changed_.notify_one();
}

void SqliteWriter::OnFlushBegins() {
    { const std::lock_guard lock(mutex_); }  // else the writer could miss this between its look and its wait
    changed_.notify_one();
}

bool SqliteWriter::Wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return closing_ || !queue_.empty() || !large_.empty(); });
    return !queue_.empty() || !large_.empty();
}

// Whether it is the turn of a large job.
bool SqliteWriter::TakesLarge() {
    const std::lock_guard lock(mutex_);
    last_was_large_ = !large_.empty() && (queue_.empty() || !last_was_large_);
    return last_was_large_;
}

// A transaction that ended while the one before it still waits for its flush would be told no sooner for it. So it
// stays open for further jobs: each one writes the pages anew to which all jobs add.
std::optional<SqliteJob> SqliteWriter::Next() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return closing_ || !queue_.empty() || !large_.empty() || !flusher_.HasWaiting(); });
    return TakeFrom(queue_);
}

std::optional<SqliteJob> SqliteWriter::NextLarge() {
    const std::lock_guard lock(mutex_);
    return TakeFrom(large_);
}

// Jobs that arrive while others run still join them: callers whom the last flush woke come one by one.
void SqliteWriter::Transact() {
    const bool is_large = TakesLarge();
    const auto next = [&] { return is_large ? NextLarge() : Next(); };
    std::unique_lock lock(mutex_);
    const std::size_t max = is_large ? 1 : std::max(kAtLeast, queue_.size() / kParts);
    lock.unlock();
    EndedJobs jobs;
    try {
        connection_.Begin(SqliteConnection::Undo::All);
        bool with_savepoints = false;
        while (jobs.size() < max) {
            auto job = next();
            if (!job) break;
            jobs.push_back({std::move(*job), nullptr});
            EndedJob& last = jobs.back();
            last.failure = with_savepoints ? Try(last.job) : Run(last.job);
            connection_.RequireTransaction();
            if (!with_savepoints && (last.failure || connection_.MayBeUnsound())) {
                with_savepoints = true;
                BeginAgain(std::span(jobs).first(jobs.size() - (last.failure ? 1 : 0)));
            }
        }
        connection_.Commit();
    } catch (...) {
        // A lost transaction fails the jobs that were in it; the others go into the next one, unless no job could begin
        // at all.
        connection_.Leave();
        if (jobs.empty())
            while (auto job = next()) jobs.push_back({std::move(*job), nullptr});
        for (EndedJob& ended : jobs)
            if (!ended.failure) ended.failure = std::current_exception();
        return tell_(std::move(jobs));
    }
    lock.lock();
    // A long flush doesn't hold up the writer.
    const bool is_last = queue_.empty() && !is_large;
    lock.unlock();
    flusher_.Add(std::move(jobs), connection_.LogPages(), is_last);
    checkpoints_.Committed(connection_);
}

void SqliteWriter::BeginAgain(std::span<EndedJob> jobs) {
    connection_.Control("rollback");
    connection_.Begin(SqliteConnection::Undo::Parts);
    for (EndedJob& ended : jobs) {
        ended.failure = Try(ended.job);
        connection_.RequireTransaction();
    }
}

std::exception_ptr SqliteWriter::Run(const SqliteJob& job) try {
    const Scope scope(database_, connection_, true);
    job.work(connection_);
    connection_.RequireTransaction();
    return nullptr;
} catch (...) {
    return std::current_exception();
}

std::exception_ptr SqliteWriter::Try(const SqliteJob& job) {
    connection_.Control("savepoint job");
    const std::exception_ptr failure = Run(job);
    if (connection_.InTransaction()) {
        if (failure) connection_.Control("rollback to job");
        connection_.Control("release job");
    }
    return failure;
}

}  // namespace storage
