/*
 * Turns what happens in a run into stored rows and into events for a page. A turn begins with
 * BeginTurn, gathers thoughts and text, and is stored as an assistant message when tools are
 * called, a question is asked or the run ends. BeginCalls stores that message with a running row
 * for each call, and EndCall fills the row in; turn_ links the two by call ids. The question's id,
 * set by SaveUserMessage, goes with the rows and pictures stored after it. End closes the run with
 * its usage, status and pictures.
 */
#include "agents/transcripts/transcript.h"

#include <algorithm>

#include "agents/sessions/outage.h"
#include "agents/tools/platform/secrets.h"
#include "agents/tracing/trace_recorder.h"
#include "agents/transcripts/failure_text.h"
#include "base/json/page_text.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kOmitted = "[Data retrieved successfully, content omitted for display]";

constexpr std::chrono::seconds kDraftPause{4};

// Of what is kept of a sub-agent's work.
constexpr std::size_t kMaxSteps = 100;
constexpr std::size_t kMaxStepArgs = 1000;
constexpr std::size_t kMaxStepResult = 1500;

bool IsBlank(std::string_view text) { return base::Trim(text).empty(); }

// Counts characters and not bytes, so that none is cut in two; the mark at the end comes on top of
// max.
std::string Clip(std::string_view text, std::size_t max) {
    const std::string_view first = base::FirstCharacters(text, max);
    return std::string(first) + (first.size() < text.size() ? "…" : "");
}

// What pages show of a result; the model has read all of it.
std::string ShownResult(const ToolCall& call, const ToolResult& result) {
    return call.name == "get_workflow" || call.name == "get_execution" ? std::string(kOmitted) : result.observation;
}

json::Object UsageOf(const RunResult& result, std::int64_t seconds, const TraceRecorder* trace) {
    json::Object usage{{"promptTokens", result.promptTokens},
                       {"completionTokens", result.completionTokens},
                       {"totalTokens", result.promptTokens + result.completionTokens},
                       {"cachedTokens", result.cachedTokens},
                       {"duration", seconds},
                       {"llmCalls", result.llmCalls}};
    if (trace) usage.emplace("traceUid", trace->Uid());
    return usage;
}

// Empty when the run has called no model but its own.
json::Object TotalOf(const RunResult& result, const TraceRecorder* trace) {
    const TraceRecorder::Spent spent = trace ? trace->TotalSpent() : TraceRecorder::Spent();
    // With 3 calls in the result and 5 in the trace, the other 2 were made elsewhere, and the
    // total is worth telling; with 3 and 3, or no trace, it is empty.
    if (spent.llmCalls <= result.llmCalls) return {};
    return {{"llmCalls", spent.llmCalls}, {"totalTokens", spent.promptTokens + spent.completionTokens}};
}

json::Object PayloadOf(const AskUserPayload& question) {
    json::Object payload{{"question", question.question}, {"selectType", question.selectType}};
    if (!question.options.empty()) payload.emplace("options", json::ToValue(question.options));
    return payload;
}

json::Object FailureOf(const std::exception_ptr& failure) {
    // An exception_ptr can only be looked into by throwing it again. It must not be null, which
    // End checks before.
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return FailureText(error);
    }
}

}  // namespace

Transcript::Transcript(AgentMessages& messages, std::string session, const ImageRoots& roots, Draft& draft,
                       std::stop_token server_ends, WebStreamCallback callback)
    : messages_(messages),
      session_(std::move(session)),
      draft_(draft),
      server_ends_(std::move(server_ends)),
      callback_(std::move(callback)),
      gallery_(roots, [this](const ImageRef& image) {
          Emit("image", {{"path", image.path}, {"name", image.name}, {"copy", image.copy}});
      }) {}

void Transcript::Emit(std::string_view event, json::Object payload) {
    if (!callback_) return;
    const std::lock_guard lock(callback_mutex_);
    callback_(event, std::move(payload));
}

// For writes that may be lost: there is one attempt, and an error is only logged. Keep is for
// those that are worth waiting for.
void Transcript::Try(std::string_view what, const std::function<void()>& store) const {
    try {
        store();
    } catch (const base::Error& error) {
        base::log::Error("[web_agent] {}: {} {}", what, error.what(), error.Cause());
    }
}

// Repeats store while Wait says so, which means that store must bear being run more than once. The
// first write that is given up sets has_gaps_, and from then on each has a single attempt. Returns
// false when it gave up.
bool Transcript::Keep(std::string_view what, const std::function<void()>& store) {
    const Outage outage(server_ends_);
    for (;;) try {
            store();
            return true;
        } catch (const base::Error& error) {
            // After a gap nothing waits for long again.
            if (!has_gaps_ && outage.Wait(error)) continue;
            base::log::Error("[web_agent] {}: {} {}", what, error.what(), error.Cause());
            has_gaps_ = true;
            return false;
        }
}

// Stores the rows together, and there must be at least one. Their uids are given before Keep, so
// each new attempt brings the same ones. On success rows holds what the database returned, and
// draft_row_ goes back to 0, so that the next draft gets a row of its own; after a failure it
// stays.
bool Transcript::StoreAll(std::vector<AgentMessage>& rows, std::string_view what) {
    for (AgentMessage& row : rows) row.sessionId = session_;
    messages_.GiveUids(rows);
    return Keep(what, [&] {
        rows = messages_.AddAll(rows, draft_row_, question_);
        draft_row_ = 0;
        draft_.Store(rows.back().id);
    });
}

std::string Transcript::Store(AgentMessage row, std::string_view what) {
    std::vector<AgentMessage> rows;
    rows.push_back(std::move(row));
    return StoreAll(rows, what) ? rows.front().uid : "";
}

// Neither Try nor Keep is used here: an error goes to the caller, and question_ and the draft
// change only after the row is stored.
void Transcript::SaveUserMessage(const std::string& text, const std::vector<std::string>& images,
                                 std::int64_t replaces) {
    MessageMeta meta;
    if (!images.empty()) meta.images = json::ToValue(images);
    AgentMessage row{.sessionId = session_, .role = "user", .content = text, .metadata = meta.Text()};
    question_ = messages_.Replace(replaces, std::move(row)).id;
    draft_.Store(question_);
    Emit("user_message", {{"id", question_}});
}

void Transcript::SaveReply(const std::string& text, const base::Reason& shown) {
    MessageMeta meta;
    meta.text = json::PageText(shown);
    Emit("content", {{"content", text}, {"text", meta.text}});
    Store({.role = "assistant", .content = text, .metadata = meta.Text()}, "save compact message error");
}

void Transcript::BeginTurn() {
    turn_ = {};
    draft_time_ = std::chrono::steady_clock::now();
}

// Stores all of the turn's text so far, not just the new piece. The time is noted before the
// attempt, so a failing one isn't repeated with each piece: after one at 10 s, the next comes at
// 14 s at the earliest.
void Transcript::KeepDraft() {
    const auto now = std::chrono::steady_clock::now();
    if (now < draft_time_ + kDraftPause || IsBlank(turn_.clean)) return;
    draft_time_ = now;
    const MessageMeta meta{.status = std::string(MessageMeta::kDraft)};
    AgentMessage row{.sessionId = session_, .role = "assistant", .content = turn_.clean, .metadata = meta.Text()};
    // Known from the start, since the row may be stored although the answer to its commit is lost.
    if (draft_row_ == 0) draft_row_ = draft_.Read().after + 1;
    Try("keep draft error", [&] { draft_row_ = messages_.AddAll({std::move(row)}, draft_row_, question_).front().id; });
}

void Transcript::AddThinking(std::string_view piece) {
    turn_.thinking += piece;
    draft_.AddThinking(piece);
    Emit("thinking", {{"content", piece}});
}

// Thoughts of blanks only are dropped. A thought that isn't ended here doesn't reach thoughts,
// from which MessageOf takes them, so End calls this first too.
void Transcript::EndThinking() {
    if (!IsBlank(turn_.thinking)) turn_.thoughts.push_back(turn_.thinking);
    turn_.thinking.clear();
}

void Transcript::AddContent(std::string_view piece) {
    if (piece.empty()) return;
    turn_.clean += piece;
    draft_.AddText(piece);
    Emit("content", {{"content", piece}});
    KeepDraft();
}

// Takes the finished thoughts and pending pictures away, so that they go with one message only.
// They are also left in the caller's meta: turn_.meta needs them when AddToTurn later rewrites the
// whole metadata.
AgentMessage Transcript::MessageOf(const std::string& content, std::string raw, MessageMeta& meta) {
    meta.thinking = std::exchange(turn_.thoughts, {});
    if (gallery_.HasPending()) meta.images = gallery_.TakePending();
    return {.role = "assistant",
            .content = std::string(base::Trim(content)),
            .metadata = meta.Text(),
            .raw = std::move(raw)};
}

// The turn's message comes before the rows of its tools, and names their calls.
AgentMessage Transcript::TurnMessage(const std::vector<Call>& calls) {
    // Set before the row is stored, so AddToTurn adds further calls to this message rather than
    // making a second one.
    turn_.isStored = true;
    for (const Call& call : calls) turn_.meta.toolCalls.push_back(WithoutSecrets(call.call));
    AgentMessage message = MessageOf(std::exchange(turn_.clean, {}), "", turn_.meta);
    message.sessionId = session_;
    return message;
}

void Transcript::BeginCalls(const std::vector<Call>& calls) {
    if (calls.empty()) return;
    std::vector<AgentMessage> rows{TurnMessage(calls)};
    // Only the first tool row carries the model's raw text: exchange leaves the copy empty for the
    // others, and raw_ itself stays.
    std::string raw = raw_;
    for (const Call& call : calls) {
        const MessageMeta meta{.toolCallId = call.call.id, .name = call.call.name, .status = "running"};
        rows.push_back({.sessionId = session_,
                        .role = "tool",
                        .toolName = call.label,
                        .toolArgs = WithoutSecrets(call.call).ArgsJson(),
                        .metadata = meta.Text(),
                        .raw = std::exchange(raw, {})});
    }
    // rows[0] is the turn's message, so the row of calls[0] is rows[1]. If the write failed,
    // toolRows stays without these calls, and EndCall stores complete rows instead; the page hears
    // of the start either way.
    if (StoreAll(rows, "begin tool messages error")) {
        turn_.messageUid = rows.front().uid;
        for (std::size_t at = 0; at < calls.size(); ++at) turn_.toolRows[calls[at].call.id] = rows[at + 1].uid;
    }
    for (const Call& call : calls) {
        const std::string args = WithoutSecrets(call.call).ArgsJson();
        const std::string path(base::Trim(call.call.Str("path")));
        json::Object event{{"label", call.label}, {"id", call.call.id}, {"toolName", call.call.name}};
        if (!args.empty()) event.emplace("toolArgs", args);
        if (!path.empty()) event.emplace("path", path);
        Emit("tool_start", std::move(event));
    }
}

void Transcript::AddToTurn(const Call& call) {
    if (!turn_.isStored) {
        turn_.messageUid = Store(TurnMessage({call}), "save intermediate assistant message error");
        return;
    }
    turn_.meta.toolCalls.push_back(WithoutSecrets(call.call));
    Keep("update tool_calls metadata error",
         [&] { messages_.UpdateAgentMessageMetadata(turn_.messageUid, turn_.meta.Text()); });
}

void Transcript::EndCall(const Call& call, const ToolResult& result) {
    const std::string args = SummaryWithoutSecrets(call.call, result);
    Emit("tool_call", {{"id", call.call.id},
                       {"toolName", call.label},
                       {"toolArgs", args},
                       {"result", ShownResult(call.call, result)},
                       {"hasFailed", result.hasFailed},
                       {"cost", result.cost}});
    MessageMeta meta{.toolCallId = call.call.id,
                     .name = call.call.name,
                     .status = "done",
                     .hasFailed = result.hasFailed,
                     .cost = result.cost};
    // Written again here, as the final metadata replaces the one in which NoteStep kept the steps;
    // extract also removes them from steps_.
    if (const auto steps = steps_.extract(call.call.id)) meta.children = std::move(steps.mapped());
    const std::string text = IsBlank(result.observation) ? std::string(kNoOutput) : result.observation;
    const auto row = turn_.toolRows.find(call.call.id);
    if (row != turn_.toolRows.end()) {
        Keep("update tool message error",
             [&] { messages_.UpdateAgentToolMessage(row->second, args, text, meta.Text()); });
        turn_.toolRows.erase(row);
    } else {
        // One that was never begun, because the model's answer was cut off.
        if (std::ranges::find(turn_.meta.toolCalls, call.call.id, &ai::FunctionCall::id) == turn_.meta.toolCalls.end())
            AddToTurn(call);
        Store({.role = "tool",
               .content = text,
               .toolName = call.label,
               .toolArgs = args,
               .toolResult = text,
               .metadata = meta.Text()},
              "save tool message error");
    }
    // The whole observation is searched, even where pages see only the note that it was omitted.
    gallery_.Collect(args + "\n" + result.observation, false);
}

// Text that the turn already holds isn't said twice. After "Done.  " a blank line is put in
// between, since blanks at the end don't count; after a line break, or when only blanks were said,
// it isn't.
void Transcript::AddSaid(std::string_view text) {
    if (text.empty() || turn_.clean.find(text) != std::string::npos) return;
    const std::size_t last = turn_.clean.find_last_not_of(" \t");
    if (last != std::string::npos && turn_.clean[last] != '\n') AddContent("\n\n");
    AddContent(text);
}

void Transcript::AddAnswer(const std::string& text) {
    AddSaid(text);
    raw_.clear();  // it lacks the answer
}

void Transcript::AskUser(const AskUserPayload& question) {
    // Held to the end, so that a second question can't take the first one's text from turn_.clean.
    const std::lock_guard lock(question_mutex_);
    Emit("followup_question", PayloadOf(question));
    const std::string text(base::Trim(question.question));
    if (question.options.empty()) AddSaid(text);
    gallery_.Collect(turn_.clean, true);
    // The model must find its question before the answer to it.
    std::string raw = raw_;
    // With "Sure." as raw text, the question "Which?" and the options A and B, the row's raw text
    // is "Sure.", a blank line, "Which?", then "- A" and "- B" on lines of their own.
    if (raw.find(text) == std::string::npos) raw.append(raw.empty() ? "" : "\n\n").append(text);
    for (const std::string& option : question.options) raw += "\n- " + option;
    MessageMeta meta;
    if (!question.options.empty()) meta.followupQuestion = PayloadOf(question);
    Store(MessageOf(std::exchange(turn_.clean, {}), std::move(raw), meta), "save followup message error");
}

void Transcript::NoteOutput(const ToolCall& call, std::string_view piece) {
    Emit("tool_output", {{"id", call.id}, {"content", base::ToUtf8(piece)}});
}

// Tells the page of a step in full and keeps a clipped copy in the parent call's row. A step
// without a result has just begun; it takes the present as its start, while a finished one brings
// its own time.
void Transcript::NoteStep(const SubAgentStep& step) {
    const ToolResult* const result = step.result;
    const std::string args = result ? SummaryWithoutSecrets(step.call, *result) : WithoutSecrets(step.call).ArgsJson();
    const base::Time began = result ? result->startTime : base::Now();
    const std::int64_t started = std::chrono::floor<std::chrono::seconds>(began.time_since_epoch()).count();
    json::Object event{
        {"parentCallId", step.parentCallId}, {"agent", step.agent}, {"id", step.call.id},  {"toolName", step.label},
        {"toolKey", step.call.name},         {"toolArgs", args},    {"startedAt", started}};
    json::Object child{{"type", result ? "done" : "start"},
                       {"callId", step.call.id},
                       {"toolName", step.label},
                       {"toolKey", step.call.name},
                       {"toolArgs", Clip(args, kMaxStepArgs)}};
    if (result) {
        const std::string shown = ShownResult(step.call, *result);
        event.emplace("result", shown);
        event.emplace("hasFailed", result->hasFailed);
        event.emplace("cost", result->cost);
        child.emplace("result", Clip(shown, kMaxStepResult));
        if (result->hasFailed) child.emplace("hasFailed", true);
        child.emplace("cost", result->cost);
    } else {
        event.emplace("label", step.label);
    }
    child.emplace("startedAt", started);

    MessageMeta meta{.toolCallId = step.parentCallId, .status = "running"};
    {
        const std::lock_guard lock(steps_mutex_);
        json::Array& steps = steps_[step.parentCallId];
        // A call leaves two entries, one as it starts and one as it ends, so 100 entries hold 50
        // finished calls; then the oldest go.
        if (steps.size() == kMaxSteps) steps.erase(steps.begin());
        steps.push_back(std::move(child));
        // Copied under the lock, while the slower write below does without it. A lost write is
        // made good by the next, which brings the kept steps again.
        meta.children = steps;
    }
    // No row is begun or ended while tools run.
    if (const auto row = turn_.toolRows.find(step.parentCallId); row != turn_.toolRows.end())
        Try("update sub-agent trace error", [&] { messages_.UpdateAgentMessageMetadata(row->second, meta.Text()); });
    Emit(result ? "subagent_tool_call" : "subagent_tool_start", std::move(event));
}

// Each copy is stored under the uid that the page was told when the picture was found, so that its
// reference leads there.
void Transcript::KeepPictures() {
    gallery_.ReadAll([&](const std::string& copy, const std::string& src) {
        Keep("keep picture error",
             [&] { messages_.AddPicture({.uid = copy, .sessionId = session_, .question = question_, .src = src}); });
    });
}

StopNote StopNoteOf(SessionRuns::StopCause why) {
    switch (why) {
        case SessionRuns::StopCause::Person: return {"stopped", kStoppedNote, base::OnPages("agent.stopped")};
        case SessionRuns::StopCause::LostRight:
            return {"lost_right", kLostRightNote, base::OnPages("agent.lost_right")};
        case SessionRuns::StopCause::LostHold: return {"unfinished", kLostHoldNote, base::OnPages("agent.unfinished")};
        case SessionRuns::StopCause::ServerEnd: break;
    }
    return {"interrupted", kInterruptedNote, base::OnPages("agent.interrupted")};
}

// The order matters: the thoughts are closed first, a stopped run's unfinished text and note are
// stored next, and the answer is searched for pictures before MessageOf takes both away.
void Transcript::End(const RunResult& result, SessionRuns::StopCause why, std::int64_t seconds,
                     const TraceRecorder* trace) {
    EndThinking();
    const bool was_stopped = result.stopReason == stop_reason::kStopped;
    if (was_stopped) {
        MessageMeta meta;
        // What the model was saying when it was cut off.
        if (!IsBlank(turn_.clean))
            Store(MessageOf(std::exchange(turn_.clean, {}), "", meta), "save assistant message error");
        const StopNote note = StopNoteOf(why);
        meta = {.status = std::string(note.status)};
        Emit("stopped", {{"status", meta.status}});
        Store(MessageOf(std::string(note.text), "", meta), "save stop message error");
    }
    const json::Object usage = UsageOf(result, seconds, trace);
    const json::Object total = TotalOf(result, trace);
    json::Object costs = usage;
    if (!total.empty()) costs.emplace("total", total);
    Emit("usage", std::move(costs));
    gallery_.Collect(turn_.clean, true);
    KeepPictures();
    const std::string_view status = result.isCutOff     ? MessageMeta::kCutOff
                                    : result.hasLeftOut ? MessageMeta::kLeftOut
                                                        : std::string_view();
    if (!status.empty()) Emit("stopped", {{"status", status}});
    // The raw text is kept only if the run came to its own end; otherwise the row has just the
    // trimmed text.
    const bool is_final =
        result.stopReason == stop_reason::kCompletion || result.stopReason == stop_reason::kEndSession;
    const bool has_more = !turn_.clean.empty() || gallery_.HasPending() || !turn_.thoughts.empty();
    // A stopped run may have stored its text already; its last row is then empty and is kept for
    // the usage. Nothing is stored if there is no text, picture, thought, model call or error.
    if (!has_more && result.llmCalls == 0 && !result.error) return;
    MessageMeta meta{.usage = usage, .total = total, .status = std::string(status)};
    if (result.error) meta.failure = FailureOf(result.error);
    Store(MessageOf(std::exchange(turn_.clean, {}), is_final ? raw_ : "", meta),
          has_more ? "save assistant message error" : "save usage metadata error");
}

}  // namespace agents
