#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "agents/loop/agent.h"
#include "agents/tracing/trace_recorder.h"

namespace agents {

// Turns what an agent's loop does into the spans of its trace.
class TraceHook final : public Hook {
public:
    explicit TraceHook(TraceRecorder& recorder) : recorder_(recorder) {}
    // For a sub-agent that works as this call of a tool. All its steps hang below one span.
    TraceHook(TraceRecorder& recorder, const std::string& call_id, const std::string& agent, const std::string& task);

    void OnTurnStart(int turn) override;
    void OnToolCallsStart(int turn, const std::vector<ToolCall>& calls) override;
    void OnToolStart(const ToolCall& call) override;
    void OnToolResult(const ToolCall& call, const ToolResult& result) override;

    // A model's call within the turn that is going on.
    ai::Completion Record(std::string_view product, std::string_view model, const Messages& messages,
                          const std::vector<ai::ToolSchema>& tools, const TraceRecorder::Ask& ask);

    // The run has ended; `answer` is a sub-agent's.
    void End(const RunResult& result, const std::string& answer = {});

private:
    std::string Parent() const { return turn_span_ ? turn_span_->uid : root_; }
    void EndTurn();
    void AddMoment(AgentTraceSpan span, std::string_view result);

    TraceRecorder& recorder_;
    TracedRequests requests_;
    std::optional<TraceRecorder::Span> own_;  // of a sub-agent
    std::string root_;
    int turn_ = 0;
    std::size_t batch_ = 0;  // the most calls at once in this turn
    std::optional<TraceRecorder::Span> turn_span_;
    std::map<int, std::string> turns_;
    std::map<std::string, TraceRecorder::Span> calls_;
};

}  // namespace agents
