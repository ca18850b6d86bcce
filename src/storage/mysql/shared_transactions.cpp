/*
 * Gathers queued jobs into common transactions on a few threads. `Add` wakes a thread,
 * `WaitForNext` gives it a first job, and `Commit` runs that one and draws more with `Next` until
 * the queue is empty or a limit is reached. `Transact` then reports one result to all of them, or
 * hands each to `run_alone_` when the transaction was undone. `mutex_` guards the queue and
 * `closing_`, and isn't held while a job runs.
 */
#include "storage/mysql/shared_transactions.h"

#include <chrono>
#include <utility>

#include "storage/scope.h"

namespace storage {
namespace {

using Clock = std::chrono::steady_clock;

// The first jobs of a transaction wait for the last, so both are limited.
constexpr std::size_t kMaxJobs = 500;
constexpr std::chrono::milliseconds kMaxTime(100);

}  // namespace

SharedTransactions::SharedTransactions(const Database& database, const MysqlAddress& address, Callbacks& callbacks,
                                       std::function<void(Job)> run_alone)
    : database_(database),
      callbacks_(callbacks),
      run_alone_(std::move(run_alone)),
      connections_(address, MysqlConnection::Use::WriteShared, kMaxAtOnce) {
    for (int at = 0; at < kMaxAtOnce; ++at)
        threads_.emplace_back([this] {
            while (auto first = WaitForNext()) Transact(std::move(*first));
        });
}

SharedTransactions::~SharedTransactions() {
    {
        const std::lock_guard lock(mutex_);
        closing_ = true;
    }
    added_.notify_all();
    // Joins the threads, which first empty the queue.
    threads_.clear();
}

void SharedTransactions::Add(Job job) {
    {
        const std::lock_guard lock(mutex_);
        queue_.push_back(std::move(job));
    }
    added_.notify_one();
}

std::optional<SharedTransactions::Job> SharedTransactions::WaitForNext() {
    std::unique_lock lock(mutex_);
    added_.wait(lock, [this] { return closing_ || !queue_.empty(); });
    // Jobs still queued at closing are handed out first; only an empty queue ends the thread.
    return Pop();
}

std::optional<SharedTransactions::Job> SharedTransactions::Next() {
    const std::lock_guard lock(mutex_);
    return Pop();
}

// The caller holds `mutex_`.
std::optional<SharedTransactions::Job> SharedTransactions::Pop() {
    if (queue_.empty()) return std::nullopt;
    Job job = std::move(queue_.front());
    queue_.pop_front();
    return job;
}

void SharedTransactions::Transact(Job first) {
    std::vector<Job> jobs;
    jobs.push_back(std::move(first));
    std::exception_ptr unclear;
    try {
        Commit(jobs);
    } catch (const UnclearCommit&) {
        unclear = std::current_exception();
    } catch (...) {
        // Nothing was stored, so jobs that had succeeded run a second time as well.
        for (Job& job : jobs) run_alone_(std::move(job));
        return;
    }
    for (const Job& job : jobs) callbacks_.Run([&] { job.done(unclear); });
}

// Others that are queued join the first job, also those that arrive meanwhile.
void SharedTransactions::Commit(std::vector<Job>& jobs) {
    MysqlPool::PooledConnection connection(connections_);
    connection->SetSplitting(database_.GetSplitting());
    connection->SendRowsTogether(true);
    try {
        const Scope scope(database_, *connection, true);
        jobs.front().work(*connection);
        const auto latest = Clock::now() + kMaxTime;
        // The time counts from the end of the first job and only keeps further ones from joining;
        // a running job isn't interrupted.
        while (jobs.size() < kMaxJobs && Clock::now() < latest) {
            auto next = Next();
            if (!next) break;
            // Listed before it runs, so that `Transact` still knows it when it fails.
            jobs.push_back(std::move(*next));
            jobs.back().work(*connection);
        }
        connection->RequireTransaction();
        connection->Commit();
    } catch (...) {
        // Releases the locks before the jobs run alone and need the same rows.
        connection->Leave();
        throw;
    }
}

}  // namespace storage
