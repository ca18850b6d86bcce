/*
 * Translates the callbacks of an agent's loop into spans and gives each its parent. At most one
 * turn is open at a time: the next one closes it, and End closes the last. Calls of tools and
 * models hang below the open turn, or below the root when there is none. Compactions are added
 * only at the end, from the run's result.
 */
#include "agents/tracing/trace_hook.h"

#include <fmt/format.h>

#include "agents/tools/platform/secrets.h"

namespace agents {

// The root is read from the span just started, so own_ must stay declared before root_. If the
// recorder doesn't know the call, the parent is empty and the sub-agent's span stands at the top.
TraceHook::TraceHook(TraceRecorder& recorder, const std::string& call_id, const std::string& agent,
                     const std::string& task)
    : recorder_(recorder),
      own_(recorder.Start({.parentUid = recorder.SpanOf(call_id), .type = "subagent", .name = agent, .args = task})),
      root_(own_->uid) {}

// Does nothing without an open turn, so the first turn and End can call it unconditionally.
// Batches of 3 and then 2 calls in a turn leave {"batch":3}.
void TraceHook::EndTurn() {
    if (!turn_span_) return;
    recorder_.Finish(*turn_span_, {.meta = batch_ > 0 ? fmt::format("{{\"batch\":{}}}", batch_) : ""});
    turn_span_.reset();
    batch_ = 0;
}

void TraceHook::OnTurnStart(int turn) {
    EndTurn();
    turn_ = turn;
    turn_span_ = recorder_.Start({.parentUid = root_,
                                  .turn = turn,
                                  .type = "turn",
                                  .name = fmt::format("turn-{}", turn),
                                  .displayName = fmt::format("Turn {}", turn)});
    // Kept after the turn has closed, because End looks up the parents of compactions here.
    turns_[turn] = turn_span_->uid;
}

void TraceHook::OnToolCallsStart(int, const std::vector<ToolCall>& calls) { batch_ = std::max(batch_, calls.size()); }

void TraceHook::OnToolStart(const ToolCall& call) {
    calls_[call.id] = recorder_.Start({.parentUid = Parent(),
                                       .turn = turn_,
                                       .type = "tool",
                                       .name = call.name,
                                       .callId = call.id,
                                       .args = WithoutSecrets(call).ArgsJson()});
}

// For events without a duration of their own: the span is finished as soon as it has started.
// Parent and turn are set here, so callers leave them out.
void TraceHook::AddMoment(AgentTraceSpan span, std::string_view result) {
    span.parentUid = Parent();
    span.turn = turn_;
    recorder_.Finish(recorder_.Start(std::move(span)), {.result = result});
}

void TraceHook::OnToolResult(const ToolCall& call, const ToolResult& result) {
    // A result whose start wasn't seen has no span to finish, but may still add a moment below.
    if (const auto span = calls_.find(call.id); span != calls_.end()) {
        recorder_.Finish(span->second, {.status = result.hasFailed ? AgentTrace::kError : AgentTrace::kDone,
                                        .result = result.observation,
                                        .meta = fmt::format("{{\"cost\":{}}}", result.cost)});
        calls_.erase(span);
    }
    // A question takes precedence: a result that also ends the run is recorded as "followup" and
    // not as "stop".
    if (result.isAskUser) {
        const AskUserPayload& asked = result.askUser;
        const json::Value options = asked.options.empty() ? json::Value() : json::ToValue(asked.options);
        const json::Object args{{"options", options}, {"question", asked.question}, {"selectType", asked.selectType}};
        AddMoment({.type = "followup", .name = "followup", .displayName = "Followup", .args = json::Text(args)},
                  asked.question);
    } else if (result.EndsRun()) {
        AddMoment({.type = "stop", .name = result.isEndSession ? "end_session" : "stop", .displayName = "Stop"},
                  result.observation);
    }
}

ai::Completion TraceHook::Record(std::string_view product, std::string_view model, const Messages& messages,
                                 const std::vector<ai::ToolSchema>& tools, const TraceRecorder::Ask& ask) {
    return recorder_.Record(Parent(), turn_, requests_.Add(product, model, messages, tools), ask);
}

void TraceHook::End(const RunResult& result, const std::string& answer) {
    for (const CompactionEvent& event : result.compactions) {
        const auto turn = turns_.find(event.turn);
        const json::Object args{{"messagesAfter", event.messagesAfter},
                                {"messagesBefore", event.messagesBefore},
                                {"tokensAfter", event.tokensAfter},
                                {"tokensBefore", event.tokensBefore},
                                {"turn", event.turn}};
        // The span is given its real start, but its seq is drawn now and is therefore higher than
        // that of steps which began after it.
        const auto span = recorder_.Start({.parentUid = turn == turns_.end() ? root_ : turn->second,
                                           .turn = event.turn,
                                           .type = "compaction",
                                           .name = "compaction",
                                           .displayName = "Compaction",
                                           .args = json::Text(args),
                                           .startedAt = event.startedAt});
        recorder_.Finish(span, {.result = event.summary, .at = event.finishedAt});
    }
    // The turn is closed before the sub-agent's own span, which encloses it.
    EndTurn();
    if (own_) recorder_.Finish(*own_, {.result = answer});
}

}  // namespace agents
