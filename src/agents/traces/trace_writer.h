#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "storage/database.h"

namespace agents {

// Writes the traces of all runs on a thread of its own, so that no run waits for the database. What doesn't fit into
// its queue is dropped, and counted in the log.
class TraceWriter {
public:
    explicit TraceWriter(storage::Databases& databases);
    // Writes what is left.
    ~TraceWriter();

    // Prepares a row, on the writer's thread. Each runs once, in the order of their calls.
    using Write = std::function<void(storage::Connection&)>;
    // `bytes` is what the write holds in memory.
    void Add(Write write, std::size_t bytes = 0);
    // For what must not be lost: waits a moment for room.
    void AddSurely(Write write);

private:
    struct Entry {
        Write write;
        std::size_t bytes;
    };

    bool HasRoom(std::size_t bytes) const;
    void Run();
    void Store(std::deque<Entry>& entries);

    storage::Databases& databases_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Entry> queue_;
    std::size_t bytes_ = 0;
    std::int64_t dropped_ = 0;
    bool has_ended_ = false;
    std::thread thread_;
};

}  // namespace agents
