#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "storage/callbacks.h"
#include "storage/database.h"
#include "storage/mysql/mysql_pool.h"

namespace storage {

// Commits the queued jobs of `Isolation::Shared` together, because the flush to the disk and a statement's way to the
// server take longer than many jobs. None of them holds up the others: a transaction in which one fails, or would have
// to wait for a lock, is undone, and each of its jobs gets one of its own.
class SharedTransactions {
public:
    // While one is flushed, the next one is made. More would only be smaller.
    static constexpr int kMaxAtOnce = 2;

    struct Job {
        Database::Job work;
        Database::Done done;  // must not block: the thread's next transaction waits for it
    };

    // The jobs are announced to `callbacks`. `run_alone` must not wait for its job.
    SharedTransactions(const Database& database, const MysqlAddress& address, Callbacks& callbacks,
                       std::function<void(Job)> run_alone);
    ~SharedTransactions();  // finishes what is queued
    SharedTransactions(const SharedTransactions&) = delete;

    void Add(Job job);
    void DropIdle() { connections_.DropIdle(); }

private:
    std::optional<Job> WaitForNext();  // nothing at the end
    std::optional<Job> Next();
    std::optional<Job> Pop();
    void Transact(Job first);
    void Commit(std::vector<Job>& jobs);

    const Database& database_;
    Callbacks& callbacks_;
    const std::function<void(Job)> run_alone_;
    MysqlPool connections_;
    std::mutex mutex_;
    std::condition_variable added_;
    std::deque<Job> queue_;
    bool closing_ = false;
    std::vector<std::jthread> threads_;
};

}  // namespace storage
