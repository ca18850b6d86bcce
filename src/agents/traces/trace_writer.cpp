/*
 * Takes writes from the threads of runs into a queue and stores them in batches on one thread. The
 * mutex guards the queue, its byte count, the number of drops and the end flag; the database is
 * used outside it. One condition variable serves both directions: it tells the writer of new work,
 * and AddSurely of new room.
 */
#include "agents/traces/trace_writer.h"

#include "base/log/log.h"

namespace agents {
namespace {

constexpr std::size_t kMaxWrites = 20'000;
constexpr std::size_t kMaxBytes = 64 << 20;
constexpr std::size_t kMaxBatch = 200;
constexpr auto kMaxWait = std::chrono::seconds(3);

}  // namespace

// The thread is the last member, so all that Run() uses exists before it starts.
TraceWriter::TraceWriter(storage::Databases& databases) : databases_(databases), thread_([this] { Run(); }) {}

TraceWriter::~TraceWriter() {
    {
        // Set under the mutex, or Run() could miss it between its test and its wait.
        const std::lock_guard lock(mutex_);
        has_ended_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

// The caller holds the mutex. An empty queue takes a write of any size; otherwise one above
// kMaxBytes could never get in.
bool TraceWriter::HasRoom(std::size_t bytes) const {
    return queue_.size() < kMaxWrites && (queue_.empty() || bytes_ + bytes <= kMaxBytes);
}

void TraceWriter::Add(Write write, std::size_t bytes) {
    {
        const std::lock_guard lock(mutex_);
        if (!HasRoom(bytes)) {
            ++dropped_;
            return;
        }
        queue_.push_back({std::move(write), bytes});
        bytes_ += bytes;
    }
    changed_.notify_all();
}

// Once the wait is over the write goes in, room or not. Its size counts as 0.
void TraceWriter::AddSurely(Write write) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kMaxWait, [this] { return HasRoom(0); });
    queue_.push_back({std::move(write), 0});
    lock.unlock();
    changed_.notify_all();
}

void TraceWriter::Run() {
    for (;;) {
        std::deque<Entry> entries;
        {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [this] { return has_ended_ || !queue_.empty(); });
            // Reached with an empty queue only at the end, so what was queued before is still
            // stored.
            if (queue_.empty()) return;
            while (!queue_.empty() && entries.size() < kMaxBatch) {
                // Entries give back their room when they are taken, not when they are stored.
                bytes_ -= queue_.front().bytes;
                entries.push_back(std::move(queue_.front()));
                queue_.pop_front();
            }
            if (dropped_ > 0)
                base::log::Warning("[agent_trace] dropped {} writes: the database is too slow",
                                   std::exchange(dropped_, 0));
        }
        // Wakes those who wait in AddSurely.
        changed_.notify_all();
        Store(entries);
    }
}

// Together they share a commit. When one of them is refused, each is tried by itself.
void TraceWriter::Store(std::deque<Entry>& entries) {
    const auto write = [&](const auto& work) {
        try {
            databases_.Main().Write(work, storage::Isolation::ReadCommitted);
            return true;
        } catch (const base::Error& error) {
            // A refused batch isn't logged, since its entries get another try.
            if (entries.size() == 1)
                base::log::Warning("[agent_trace] a write failed: {} {}", error.what(), error.Cause());
            return false;
        }
    };
    if (write([&](storage::Connection& connection) {
            for (const Entry& entry : entries) entry.write(connection);
        }) ||
        entries.size() == 1)
        return;
    // A write that already ran in the refused batch runs again here, so it must not use up what it
    // holds. A batch of one returns above, which ends the recursion.
    for (Entry& entry : entries) {
        std::deque<Entry> single;
        single.push_back(std::move(entry));
        Store(single);
    }
}

}  // namespace agents
