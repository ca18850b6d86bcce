#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <span>
#include <thread>

#include "agents/tracing/agent_trace.h"
#include "storage/database.h"

namespace agents {

// Writes the traces of all runs on a thread of its own, so that no run waits for the database. When the database is too
// slow, calls of models are dropped first, and counted in the log.
class TraceWriter {
public:
    explicit TraceWriter(storage::Databases& databases);
    // Writes what is left.
    ~TraceWriter();

    // They are stored in the order in which they were added. `bytes` is what one holds in memory.
    using Write = std::function<void(storage::Connection&)>;
    void Add(Write write, std::size_t bytes = 0);
    // For what must not be lost: waits a moment for room.
    void AddSurely(Write write);
    // Long texts take a while to write down and to compress. `make` does it on the writer's thread.
    using MakeCall = std::function<AgentTraceLLMCall()>;
    void AddCall(MakeCall make, std::size_t bytes);

private:
    struct Entry {
        std::size_t bytes = 0;
        Write write = {};
        MakeCall make = {};
        AgentTraceLLMCall call = {};  // made by `make`
    };

    void TryAdd(Entry entry, std::size_t max_bytes);
    void Run();
    std::vector<Entry> TakeSome();
    void Store(std::span<Entry> entries);
    void Commit(std::span<Entry> entries);
    bool WaitForDatabase();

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
