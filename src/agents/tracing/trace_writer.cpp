/*
 * Queues writes under a mutex and lets one thread store them in batches, so that callers wait at
 * most a moment. That thread takes a batch, builds the calls that came as functions, and commits
 * everything in one transaction, falling back to single entries when this fails. One condition
 * variable serves the thread's wait for work, the wait for room and the pause before a retry. So
 * notifications go to all waiters, and each wait checks its own predicate.
 */
#include "agents/tracing/trace_writer.h"

#include <algorithm>

#include "base/log/log.h"

namespace agents {
namespace {

constexpr std::size_t kMaxWrites = 20'000;
constexpr std::size_t kMaxCallBytes = 64 << 20;  // with more than that waiting, calls are dropped
// Plain writes may fill 128 MiB, while calls are refused beyond 64 MiB. The upper half is thus
// left to the plain writes.
constexpr std::size_t kMaxBytes = 2 * kMaxCallBytes;
// Of one transaction, for which other writers may have to wait.
constexpr std::size_t kMaxBatch = 200;
constexpr std::size_t kMaxBatchBytes = 4 << 20;
constexpr auto kMaxWait = std::chrono::seconds(3);
constexpr auto kRetryInterval = std::chrono::seconds(1);
constexpr int kMaxTries = 3;
// Writes gather for so long, so that they don't get in the way of those that a run waits for.
constexpr auto kGathering = std::chrono::milliseconds(200);

}  // namespace

// `thread_` is the last member, so the queue, the mutex and the flags exist before Run starts to
// use them.
TraceWriter::TraceWriter(storage::Databases& databases) : databases_(databases), thread_([this] { Run(); }) {}

TraceWriter::~TraceWriter() {
    {
        const std::lock_guard lock(mutex_);
        has_ended_ = true;
    }
    changed_.notify_all();
    // The flag alone doesn't stop the thread: it goes on until the queue is empty, and the join
    // waits for that.
    thread_.join();
}

void TraceWriter::TryAdd(Entry entry, std::size_t max_bytes) {
    {
        const std::lock_guard lock(mutex_);
        // An empty queue takes an entry of any size. Otherwise one that is larger than the limit
        // could not get in at all.
        if (queue_.size() >= kMaxWrites || (!queue_.empty() && bytes_ + entry.bytes > max_bytes)) {
            ++dropped_;
            return;
        }
        bytes_ += entry.bytes;
        queue_.push_back(std::move(entry));
        // Only two sizes matter to the thread: 1 ends its wait for work, and 200 ends its
        // gathering early.
        if (queue_.size() != 1 && queue_.size() != kMaxBatch) return;
    }
    changed_.notify_all();
}

void TraceWriter::Add(Write write, std::size_t bytes) {
    TryAdd({.bytes = bytes, .write = std::move(write)}, kMaxBytes);
}

void TraceWriter::AddCall(MakeCall make, std::size_t bytes) {
    TryAdd({.bytes = bytes, .make = std::move(make)}, kMaxCallBytes);
}

void TraceWriter::AddSurely(Write write) {
    std::unique_lock lock(mutex_);
    // After three seconds the entry is queued even without room, so the queue can grow past
    // kMaxWrites. It counts as 0 bytes, and no byte limit applies to it.
    changed_.wait_for(lock, kMaxWait, [this] { return queue_.size() < kMaxWrites; });
    queue_.push_back({.write = std::move(write)});
    lock.unlock();
    changed_.notify_all();
}

std::vector<TraceWriter::Entry> TraceWriter::TakeSome() {
    std::vector<Entry> entries;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return has_ended_ || !queue_.empty(); });
    changed_.wait_for(lock, kGathering, [this] { return has_ended_ || queue_.size() >= kMaxBatch; });
    // The size is checked before an entry is taken, so the one that crosses the limit still goes
    // along: 3 MiB followed by an entry of 10 MiB make a batch of 13 MiB.
    for (std::size_t bytes = 0; !queue_.empty() && entries.size() < kMaxBatch && bytes < kMaxBatchBytes;) {
        bytes += queue_.front().bytes;
        entries.push_back(std::move(queue_.front()));
        queue_.pop_front();
    }
    for (const Entry& entry : entries) bytes_ -= entry.bytes;
    if (const std::int64_t dropped = std::exchange(dropped_, 0); dropped > 0)
        base::log::Warning("[agent_trace] dropped {} writes: the database is too slow", dropped);
    return entries;
}

void TraceWriter::Run() {
    for (;;) {
        std::vector<Entry> entries = TakeSome();
        // A batch is empty only when the end was told and nothing is queued, so waiting entries
        // are still taken before the thread ends.
        if (entries.empty()) return;
        // The batch has left the queue, so a waiting AddSurely may find room now.
        changed_.notify_all();
        try {
            for (Entry& entry : entries)
                if (entry.make) entry.call = std::exchange(entry.make, {})();
            Store(entries);
        } catch (const std::exception& error) {
            base::log::Error("[agent_trace] write panic: {}", error.what());
        }
    }
}

// False when the server ends meanwhile.
bool TraceWriter::WaitForDatabase() {
    std::unique_lock lock(mutex_);
    return !changed_.wait_for(lock, kRetryInterval, [this] { return has_ended_; });
}

void TraceWriter::Commit(std::span<Entry> entries) {
    databases_.Main().Write(
        [&](storage::Connection& connection) {
            for (Entry& entry : entries) {
                if (entry.write) {
                    entry.write(connection);
                } else {
                    entry.call.id = 0;  // a transaction may be tried again
                    connection.Insert(entry.call);
                }
            }
        },
        storage::Isolation::ReadCommitted);
}

// Together they share a commit. When one of them is refused, each is tried by itself.
void TraceWriter::Store(std::span<Entry> entries) {
    const auto has_text = [](const Entry& entry) {
        return !entry.call.requestJson.empty() || !entry.call.responseJson.empty();
    };
    // An unreachable database is tried again after a second. Without texts that goes on until the
    // server ends. With one, the third failure leaves the loop, as another base::Error does at
    // once.
    for (int tries = 1;; ++tries) {
        try {
            return Commit(entries);
        } catch (const storage::Unavailable& error) {
            if (!WaitForDatabase())
                return base::log::Warning("[agent_trace] lost {} writes: {}", entries.size(), error.Cause());
            // Some databases just close the connection when a text is too long for them.
            if (tries < kMaxTries || std::ranges::none_of(entries, has_text)) continue;
        } catch (const base::Error& error) {
            if (entries.size() == 1)
                base::log::Warning("[agent_trace] a write failed: {} {}", error.what(), error.Cause());
        }
        break;
    }
    if (entries.size() > 1) {
        for (std::size_t at = 0; at < entries.size(); ++at) Store(entries.subspan(at, 1));
    } else if (has_text(entries.front())) {
        // A call that fails by itself is stored without its texts. `has_text` is false after that,
        // so this happens once per call.
        AgentTraceLLMCall& call = entries.front().call;
        call.requestJson.clear();
        call.responseJson.clear();
        call.truncated = true;
        Store(entries);
    }
}

}  // namespace agents
