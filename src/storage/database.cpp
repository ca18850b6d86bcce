/*
 * Runs write jobs so that what they register with AfterCommit happens only once the transaction
 * has succeeded. RunJob takes these calls off the connection, and Commit or WriteLater makes them
 * after RunWrite or RunWriteLater has done its part.
 */
#include "storage/database.h"

#include <utility>

#include "base/log/log.h"

namespace storage {
namespace {

// The transaction is durable, whatever these calls do: their failure must not look like its own.
void CallEach(const std::vector<std::function<void()>>& calls) {
    for (const auto& call : calls) {
        try {
            call();
        } catch (const std::exception& error) {
            base::log::Error("A call after a commit failed: {}", error.what());
        }
    }
}

}  // namespace

Database::Calls Database::RunJob(const Job& job, Connection& connection) {
    // Drops what an earlier attempt, or a job that threw, left on this connection.
    connection.after_commit_.clear();
    job(connection);
    return std::exchange(connection.after_commit_, {});
}

void Database::Commit(const Job& job, Isolation isolation) {
    Calls after_commit;
    // A job that runs again replaces the calls of its earlier attempt; a throw skips them
    // altogether.
    RunWrite([&](Connection& connection) { after_commit = RunJob(job, connection); }, isolation);
    CallEach(after_commit);
}

void Database::WriteLater(Job work, Done done, Isolation isolation) {
    struct Pending {
        Job work;
        Done done;
        Calls afterCommit;
    };
    const auto pending = std::make_shared<Pending>(std::move(work), std::move(done));
    RunWriteLater([pending](Connection& connection) { pending->afterCommit = RunJob(pending->work, connection); },
                  [pending](std::exception_ptr failure) {
                      // The calls come before `done`, which is told of success and failure alike.
                      if (!failure) CallEach(pending->afterCommit);
                      pending->done(std::move(failure));
                  },
                  isolation);
}

std::vector<Database*> Databases::All() {
    std::vector<Database*> all = shards_ ? shards_->All() : std::vector<Database*>();
    all.insert(all.begin(), main_.get());
    return all;
}

}  // namespace storage
