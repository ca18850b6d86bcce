/*
 * Runs jobs as transactions on a MySQL server, each on a connection from the pool that fits its
 * isolation. Reads and direct writes go through `Repeat` on the caller's thread, which tries again
 * while the connection's `Loss` says that another attempt can help. Later writes are announced to
 * `callbacks_` first; then `shared_` commits them in groups, or `RunAlone` posts them to
 * `callbacks_`, where they end in `RunWrite` too. A write that finds tables missing has them
 * prepared and starts anew.
 */
#include <chrono>
#include <mutex>
#include <random>
#include <thread>

#include "base/backoff.h"
#include "base/workers.h"
#include "storage/callbacks.h"
#include "storage/database.h"
#include "storage/mysql/mysql_pool.h"
#include "storage/mysql/mysql_schema.h"
#include "storage/mysql/shared_transactions.h"
#include "storage/scope.h"

namespace storage {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t kMaxConnections = 250;  // for each pool
// Transactions of `WriteLater` at once. More only make the server slower, the more so with several processes.
constexpr int kMaxLater = 12;
constexpr std::chrono::seconds kTimeout(30);

// Any part of it, so that jobs that conflicted don't collide again at once.
void SleepWithin(std::chrono::microseconds pause) {
    thread_local std::minstd_rand random(std::random_device{}());
    // `pause` must not be zero. With 2 ms, the remainder is 0 to 1999 microseconds.
    std::this_thread::sleep_for(std::chrono::microseconds(random()) % pause);
}

class MysqlDatabase final : public Database {
public:
    explicit MysqlDatabase(const MysqlAddress& address)
        : address_(address),
          readers_(address, MysqlConnection::Use::Read, kMaxConnections),
          writers_(address, MysqlConnection::Use::Write, kMaxConnections),
          row_writers_(address, MysqlConnection::Use::WriteRows, kMaxConnections) {
        // The pools connect only on demand, so one connection is borrowed here to let an
        // unreachable server fail the construction.
        const MysqlPool::PooledConnection reachable(readers_);
    }
    // Comes before the members are destroyed: posted jobs use the pools and `shared_`, which would
    // go before `callbacks_`.
    ~MysqlDatabase() override { callbacks_.Finish(); }

    void RunWriteLater(Job work, Done done, Isolation isolation) override {
        Scope::RefuseNestedWrite();
        callbacks_.Expect();
        SharedTransactions::Job job{std::move(work), std::move(done)};
        if (isolation == Isolation::Shared) shared_.Add(std::move(job));
        else RunAlone(std::move(job), isolation);
    }

    void Prepare(const std::vector<Table>& tables) override {
        MysqlConnection connection(address_, MysqlConnection::Use::Schema);
        PrepareMysql(connection, tables);
    }

protected:
    void RunRead(const Job& job) override {
        // A read inside a job of this database joins its transaction; retrying is then up to
        // whoever runs that job.
        if (Connection* open = Scope::Of(*this)) return job(*open);
        Repeat(readers_, job, false);
    }

    void RunWrite(const Job& job, Isolation isolation) override {
        Scope::RefuseNestedWrite();
        MysqlPool& pool = isolation == Isolation::Serializable ? writers_ : row_writers_;
        try {
            return Repeat(pool, job, true);
        } catch (const TablesNeeded& needed) {
            // Many jobs may miss the same tables at once, and each would open a connection to wait for its turn.
            const std::lock_guard lock(preparing_);
            Prepare(needed.tables);
        }
        // Outside of the `try`, so tables that are still missing are reported instead of being
        // prepared in a loop.
        Repeat(pool, job, true);
    }

private:
    void RunAlone(SharedTransactions::Job job, Isolation isolation) {
        callbacks_.Post([this, job = std::move(job), isolation] {
            std::exception_ptr failure;
            try {
                RunWrite(job.work, isolation);
            } catch (...) {
                failure = std::current_exception();
            }
            job.done(failure);
        });
    }

    // Retries the job until its transaction commits, or fails for a reason of its own.
    void Repeat(MysqlPool& pool, const Job& job, bool writing) {
        const auto deadline = Clock::now() + kTimeout;
        bool together = true;
        base::Backoff backoff(std::chrono::milliseconds(2), std::chrono::milliseconds(64));
        for (int broken = 0;;) {
            // Borrowed anew for each attempt, since the pool doesn't keep a broken one. A failure
            // to get one isn't retried here.
            MysqlPool::PooledConnection connection(pool);
            connection->SetSplitting(GetSplitting());
            connection->SendRowsTogether(writing && together);
            try {
                const Scope scope(*this, *connection, writing);
                job(*connection);
                connection->RequireTransaction();
                if (writing) connection->Commit();
                else connection->Leave();
                return;
            } catch (...) {
                const auto loss = connection->Lost();
                connection->Leave();
                // Without a loss the failure is the job's own, and after an unclear commit a
                // second run could store its rows twice.
                if (loss == MysqlConnection::Loss::None || loss == MysqlConnection::Loss::Unclear) throw;
                if (loss == MysqlConnection::Loss::Broken && ++broken > 2) throw;
                if (Clock::now() > deadline) throw;
                // Once rows were refused together, all later attempts send each by itself, so that
                // the refusal reaches the job at the row concerned.
                together = together && loss != MysqlConnection::Loss::Together;
            }
            SleepWithin(backoff.Next());
        }
    }

    const MysqlAddress address_;
    std::mutex preparing_;
    Callbacks callbacks_{kMaxLater};
    MysqlPool readers_;
    MysqlPool writers_;
    MysqlPool row_writers_;
    SharedTransactions shared_{*this, address_, callbacks_,
                               [this](auto job) { RunAlone(std::move(job), Isolation::ReadCommitted); }};
    // Declared last, so it is destroyed before the pools it visits. With the pools' limit of 7
    // seconds and a look every 2, an idle connection lasts about 9 at most.
    base::PeriodicTask drop_idle_{"drop idle connections", std::chrono::seconds(2), [this](std::stop_token) {
                                      for (MysqlPool* pool : {&readers_, &writers_, &row_writers_}) pool->DropIdle();
                                      shared_.DropIdle();
                                  }};
};

}  // namespace

std::unique_ptr<Database> OpenMysql(const MysqlAddress& address) { return std::make_unique<MysqlDatabase>(address); }

}  // namespace storage
