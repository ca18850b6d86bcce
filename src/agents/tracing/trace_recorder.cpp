/*
 * Records one run of an agent: a row for the running trace, rows for its spans and model calls,
 * and at last its end. Database work is handed to the writer as closures that own copies of their
 * data, so they don't depend on the recorder's members. The mutex guards the open spans, the
 * totals and the map from calls to spans. The lock on the trace's uid also tells whether the trace
 * is still to be closed: closing gives it away, and the destructor aborts a trace that still has
 * it.
 */
#include "agents/tracing/trace_recorder.h"

#include <fmt/format.h>

#include "agents/tools/platform/secrets.h"
#include "agents/tracing/payload.h"
#include "agents/tracing/trace_end.h"
#include "ai/models/model_error.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

constexpr std::size_t kMaxResult = 16 << 10;

std::string Cut(std::string_view text) {
    if (text.size() <= kMaxResult) return std::string(text);
    // A text of 20,000 bytes keeps at most its first 16,384, and the note names 20,000.
    return fmt::format("{}\n… [truncated, {} bytes total]", base::FirstBytes(text, kMaxResult), text.size());
}

std::string ResponseText(const ai::Completion& completion, const std::string& reasoning,
                         const std::string& finish_reason) {
    json::Object response{{"text", completion.text}};
    if (!reasoning.empty()) response.emplace("reasoning", reasoning);
    json::Array calls;
    for (const ai::FunctionCall& call : completion.toolCalls)
        calls.push_back(json::ToValue(static_cast<const ai::FunctionCall&>(WithoutSecrets({call}))));
    if (!calls.empty()) response.emplace("toolCalls", std::move(calls));
    if (!finish_reason.empty()) response.emplace("finishReason", finish_reason);
    // Without usage the defaults are written, so that the three token keys are present in each
    // response.
    const ai::StreamUsage usage = completion.usage.value_or(ai::StreamUsage());
    response.emplace("promptTokens", usage.promptTokens);
    response.emplace("completionTokens", usage.completionTokens);
    response.emplace("cachedTokens", usage.cachedTokens);
    return json::Text(response, json::Escape::Html);
}

std::string TextOf(const std::exception_ptr& error) {
    try {
        if (error) std::rethrow_exception(error);
    } catch (const std::exception& known) {
        return known.what();
    } catch (...) {
        return "unknown failure";
    }
    return {};
}

AgentTrace Prepared(AgentTrace trace, std::string uid) {
    trace.uid = std::move(uid);
    if (trace.source.empty()) trace.source = "chat";
    trace.prompt = ShortTracePrompt(trace.prompt);
    // Replaces a start set by the caller, because the trace's duration is measured from here.
    trace.startedAt = base::Now();
    return trace;
}

}  // namespace

TraceRecorder::TraceRecorder(const Services& services, AgentTrace trace)
    : writer_(services.writer),
      uids_(services.uids),
      trace_(Prepared(std::move(trace), uids_.GenerateUid())),
      lock_(services.locks.TryLock(LockOf(trace_.uid))) {
    // The lock is taken before the row is queued, so a run that can't get it leaves no trace
    // behind. The destructor doesn't run after this throw, so nothing is aborted either.
    if (!lock_) base::ThrowInternal("the database is unreachable");
    writer_.Add([trace = trace_](storage::Connection& connection) {
        // Captures are const in this lambda, so Insert gets a copy it may change.
        AgentTrace row = trace;
        connection.Insert(row);
    });
}

// Reached with the lock still held only if neither Finish nor Abort has closed the trace, for
// example when an exception unwinds the run.
TraceRecorder::~TraceRecorder() {
    if (lock_) Abort("the run has failed");
}

TraceRecorder::Span TraceRecorder::Start(AgentTraceSpan span) {
    span.uid = uids_.GenerateUid();
    span.traceUid = trace_.uid;
    span.seq = ++seq_;
    if (span.displayName.empty()) span.displayName = span.name;
    span.toolKey = span.name;
    if (span.startedAt == base::Time()) span.startedAt = base::Now();
    // Taken before the span is moved into the closure below, like the number of bytes.
    const Span handle{span.uid, span.startedAt};
    {
        const std::lock_guard lock(mutex_);
        open_.insert(span.uid);
        // Counted at the start, so calls that fail or never finish are included.
        spent_.llmCalls += span.type == "llm";
        spent_.toolCalls += span.type == "tool";
        // The entry stays after the span has finished, so SpanOf can still find it.
        if (!span.callId.empty()) calls_[span.callId] = span.uid;
    }
    const std::size_t bytes = span.args.size();
    writer_.Add(
        [span = std::move(span)](storage::Connection& connection) {
            AgentTraceSpan row = span;
            connection.Insert(row);
        },
        bytes);
    return handle;
}

void TraceRecorder::Finish(const Span& span, const SpanEnd& end) {
    {
        const std::lock_guard lock(mutex_);
        // The first end wins: a second one for the same span is dropped and can't overwrite the
        // row.
        if (open_.erase(span.uid) == 0) return;
    }
    // An end before the start, as after a clock was set back, is moved to the start, so the
    // duration is never negative.
    const base::Time at = std::max(end.at == base::Time() ? base::Now() : end.at, span.started);
    // Apart from id, the fields left empty here are those named in AgentTraceSpan::kStaying. A new
    // field must be either set here or listed there, or its value from the start is at risk.
    AgentTraceSpan row{.uid = span.uid,
                       .status = std::string(end.status),
                       .result = Cut(end.result),
                       .error = end.error,
                       .finishedAt = at,
                       .durationMs = (at - span.started).count(),
                       .tokensIn = end.tokensIn,
                       .tokensOut = end.tokensOut,
                       .meta = end.meta};
    const std::size_t bytes = row.result.size();
    writer_.Add(
        [row = std::move(row)](storage::Connection& connection) { connection.Save(row, "where uid=?", row.uid); },
        bytes);
}

std::string TraceRecorder::SpanOf(const std::string& call_id) {
    const std::lock_guard lock(mutex_);
    const auto found = calls_.find(call_id);
    return found == calls_.end() ? "" : found->second;
}

ai::Completion TraceRecorder::Record(const std::string& parent, int turn, TracedRequests::Request request,
                                     const Ask& ask) {
    const Span span = Start(
        {.parentUid = parent, .turn = turn, .type = "llm", .name = "llm", .displayName = fmt::format("Turn {}", turn)});
    base::Time first;
    std::string reasoning;
    ai::Completion completion;
    std::exception_ptr failure;
    try {
        completion = ask(first, reasoning);
    } catch (const base::Error& error) {
        failure = std::current_exception();
        // A failed call may have used tokens, too, and these count towards the totals.
        if (const auto* const refusal = dynamic_cast<const ai::ModelError*>(&error)) completion.usage = refusal->usage;
    }
    const base::Time now = base::Now();
    AgentTraceLLMCall call{.uid = uids_.GenerateUid(), .traceUid = trace_.uid, .spanUid = span.uid, .turn = turn};
    call.durationMs = (now - span.started).count();
    // If no first piece was noted, the whole duration stands in: a call of 900 ms without one gets
    // 900, and with one after 250 ms it gets 250.
    call.ttftMs = first == base::Time() ? call.durationMs : (first - span.started).count();
    call.finishReason = completion.usage ? completion.usage->finishReason : completion.stopReason;
    if (completion.usage) {
        call.promptTokens = completion.usage->promptTokens;
        call.completionTokens = completion.usage->completionTokens;
        call.cachedTokens = completion.usage->cachedTokens;
        const std::lock_guard lock(mutex_);
        spent_.promptTokens += call.promptTokens;
        spent_.completionTokens += call.completionTokens;
        spent_.cachedTokens += call.cachedTokens;
    }
    // Here "truncated" speaks of the request alone, while the field of the call covers the
    // response as well.
    const std::string meta = json::Text(json::Object{
        {"finishReason", call.finishReason}, {"ttftMs", call.ttftMs}, {"truncated", request.size > kMaxPayload}});
    // Must be built before the call is moved into the closure, since it reads the call's token
    // counts.
    const SpanEnd end{.status = failure ? AgentTrace::kError : AgentTrace::kDone,
                      .error = TextOf(failure),
                      .meta = meta,
                      .tokensIn = call.promptTokens,
                      .tokensOut = call.completionTokens,
                      .at = now};
    const std::size_t bytes = request.newBytes;
    writer_.AddCall(
        [call = std::move(call), request = std::move(request), completion, reasoning = std::move(reasoning),
         has_failed = failure != nullptr] {
            AgentTraceLLMCall row = call;
            // A failed call says "error" in the response text, while the row's own finishReason
            // keeps what the usage gave, if anything.
            PackPayloads(request.Text(), ResponseText(completion, reasoning, has_failed ? "error" : row.finishReason),
                         row);
            return row;
        },
        bytes);
    Finish(span, end);
    // Rethrown only after the call is queued and its span finished, so that failures are recorded
    // like answers.
    if (failure) std::rethrow_exception(failure);
    return completion;
}

TraceRecorder::Spent TraceRecorder::TotalSpent() const {
    const std::lock_guard lock(mutex_);
    return spent_;
}

void TraceRecorder::Finish(const RunResult& result) {
    AgentTrace finished = trace_;
    // Reasons other than an error or a stop count as "done"; the exact one is kept in stopReason.
    finished.status = result.stopReason == stop_reason::kError     ? AgentTrace::kError
                      : result.stopReason == stop_reason::kStopped ? stop_reason::kStopped
                                                                   : AgentTrace::kDone;
    finished.stopReason = result.stopReason;
    finished.error = TextOf(result.error);
    finished.turns = result.turns;
    finished.compactions = std::ssize(result.compactions);
    const Spent spent = TotalSpent();
    finished.llmCalls = spent.llmCalls;
    finished.toolCalls = spent.toolCalls;
    finished.promptTokens = spent.promptTokens;
    finished.completionTokens = spent.completionTokens;
    finished.cachedTokens = spent.cachedTokens;
    Close(std::move(finished));
}

void TraceRecorder::Abort(const std::string& error) {
    AgentTrace finished = trace_;
    finished.status = AgentTrace::kError;
    finished.stopReason = "config_error";
    finished.error = error;
    Close(std::move(finished));
}

void TraceRecorder::Close(AgentTrace finished) {
    finished.finishedAt = base::Now();
    finished.durationMs = (finished.finishedAt - trace_.startedAt).count();
    // Emptying lock_ at once keeps the destructor from closing the trace again. The closure holds
    // the lock from then on, so the uid stays locked at least until EndTrace has run.
    writer_.AddSurely([finished = std::move(finished), held = std::exchange(lock_, nullptr)](
                          storage::Connection& connection) { EndTrace(connection, finished); });
}

}  // namespace agents
