#pragma once

#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>

#include "agents/loop/agent.h"
#include "agents/tracing/agent_trace.h"
#include "agents/tracing/trace_writer.h"
#include "agents/tracing/traced_requests.h"
#include "base/uid.h"
#include "state/locks.h"

namespace agents {

// Records one run with its sub-agents, on any thread. It never makes the run wait or fail.
class TraceRecorder {
public:
    struct Services {
        state::Locks& locks;
        TraceWriter& writer;
        base::UidGenerator& uids;
    };
    // Throws Error when the database is unreachable: the run goes on without a recorder then.
    TraceRecorder(const Services& services, AgentTrace trace);
    // A run that has told no end has failed.
    ~TraceRecorder();
    TraceRecorder(const TraceRecorder&) = delete;

    // Held until the trace's end is stored. One that is "running" without it was cut off.
    static std::string LockOf(const std::string& trace) { return "agent_trace#" + trace; }

    const std::string& Uid() const { return trace_.uid; }

    struct Span {
        std::string uid;
        base::Time started;
    };
    // `span` needs type, name, turn and parent, and a start time if that isn't now.
    Span Start(AgentTraceSpan span);
    struct SpanEnd {
        std::string_view status = AgentTrace::kDone;
        std::string_view result = {};
        std::string error = {};
        std::string meta = {};
        std::int64_t tokensIn = 0;
        std::int64_t tokensOut = 0;
        base::Time at = {};
    };
    void Finish(const Span& span, const SpanEnd& end);
    // The span of a tool's call; "" when there is none.
    std::string SpanOf(const std::string& call_id);

    // Asks a model and records the question and the answer. `first` tells when the answer began to arrive, if it did.
    using Ask = std::function<ai::Completion(base::Time& first, std::string& reasoning)>;
    ai::Completion Record(const std::string& parent, int turn, TracedRequests::Request request, const Ask& ask);

    // What the run and its sub-agents have done until now.
    struct Spent {
        std::int64_t llmCalls = 0;
        std::int64_t toolCalls = 0;
        std::int64_t promptTokens = 0;
        std::int64_t completionTokens = 0;
        std::int64_t cachedTokens = 0;
    };
    Spent TotalSpent() const;

    // The run has ended so. What is still open is marked as "unclosed".
    void Finish(const RunResult& result);
    // The run could not begin.
    void Abort(const std::string& error);

private:
    void Close(AgentTrace finished);

    TraceWriter& writer_;
    base::UidGenerator& uids_;
    const AgentTrace trace_;
    state::LockHandle lock_;  // none after the end
    std::atomic<std::int64_t> seq_ = 0;
    mutable std::mutex mutex_;
    Spent spent_;
    std::set<std::string> open_;
    std::unordered_map<std::string, std::string> calls_;  // uids of spans
};

}  // namespace agents
