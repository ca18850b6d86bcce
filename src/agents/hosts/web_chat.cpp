/*
 * Carries out one turn of a conversation: it takes hold of the session, turns the stored rows into
 * model messages and lets the agent loop answer with the tools of its profile. WebRun stands
 * between that loop and the transcript, both as a hook and as the caller of the model, so streamed
 * text, thoughts and tool calls all end in one Transcript. RunWebChat keeps the order: claims and
 * checks first, then the user's row, the loop, and last the end of transcript, trace and summary.
 * A compact command goes through CompactSession, which is either the whole turn or a step before
 * it.
 */
#include "agents/hosts/web_chat.h"

#include <fmt/format.h>

#include "accounts/projects/members_at_work.h"
#include "agents/hosts/quiet_run.h"
#include "agents/hosts/sub_agents.h"
#include "agents/hosts/web_profile.h"
#include "agents/loop/model_retry.h"
#include "agents/loop/stream_sanitizer.h"
#include "agents/places/work_places.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_runs.h"
#include "agents/tools/platform/seen_versions.h"
#include "agents/transcripts/history.h"
#include "agents/transcripts/slash_commands.h"
#include "ai/models/completions.h"
#include "base/log/log.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Lets the loop work, and tells the transcript what it does.
class WebRun final : public Hook {
public:
    // Holds references only, so everything passed in must outlive the run. A null `trace` turns
    // recording off.
    WebRun(const Profile& profile, const HostServices& services, const WebChatConfig& config, SessionRuns::Run& session,
           Transcript& transcript, TraceHook* trace, bool is_watched)
        : profile_(profile),
          services_(services),
          config_(config),
          session_(session),
          transcript_(transcript),
          trace_(trace),
          is_watched_(is_watched) {}

    void OnTurnStart(int) override { transcript_.BeginTurn(); }
    // Lifecycle calls are left out of the list, which may therefore be empty when it reaches the
    // transcript.
    void OnToolCallsStart(int, const std::vector<ToolCall>& calls) override {
        std::vector<Transcript::Call> shown;
        for (const ToolCall& call : calls)
            if (!IsSilent(call)) shown.push_back(Label(call));
        transcript_.BeginCalls(shown);
    }
    // The observation of a completion is the answer itself, so it is added as text and not as the
    // end of a call. Any other result that ends the run leaves no mark here; a question, for
    // instance, comes through the followupEmitter.
    void OnToolResult(const ToolCall& call, const ToolResult& result) override {
        if (result.isCompletion) transcript_.AddAnswer(result.observation);
        else if (!result.EndsRun()) transcript_.EndCall(Label(call), result);
    }

    // `has_streamed` lives outside the attempts, so the retry logic can tell whether text of an
    // earlier one has already reached the transcript. An unwatched run gets kTaskPatience, a
    // watched one zero minutes.
    ai::Completion CallModel(const Messages& messages, const std::vector<ai::ToolSchema>& tools) {
        bool has_streamed = false;
        ai::Completion completion = CallLLMWithRetry([&] { return Record(messages, tools, has_streamed); },
                                                     [&] { return has_streamed; }, session_.Stop(), kRetryPause,
                                                     [&](std::chrono::seconds wait) {
                                                         transcript_.Emit("busy", {{"seconds", wait.count()}});
                                                     },
                                                     is_watched_ ? std::chrono::minutes(0) : kTaskPatience);
        // The pieces went through the sanitizer on their way; this is the text as the model gave
        // it.
        transcript_.SetRaw(completion.text);
        return completion;
    }

private:
    // Its question or answer reaches people in another way.
    bool IsSilent(const ToolCall& call) const {
        const Tool* const tool = profile_.FindTool(services_.tools, call.name);
        return tool && tool->isLifecycle;
    }
    // The model may name a tool that the profile lacks. FindTool then gives null, and the call is
    // shown under the name the model used.
    Transcript::Call Label(const ToolCall& call) const {
        const Tool* const tool = profile_.FindTool(services_.tools, call.name);
        return {call, tool && !tool->display.empty() ? tool->display : call.name};
    }

    // With a trace, its Record supplies the variables for the first sign of life and the thoughts,
    // and CallOnce fills them. Without one they are locals that nobody reads afterwards.
    ai::Completion Record(const Messages& messages, const std::vector<ai::ToolSchema>& tools, bool& has_streamed) {
        base::Time first;
        std::string reasoning;
        if (!trace_) return CallOnce(messages, tools, has_streamed, first, reasoning);
        return trace_->Record(config_.product, config_.model, messages, tools,
                              [&](base::Time& began, std::string& thoughts) {
                                  return CallOnce(messages, tools, has_streamed, began, thoughts);
                              });
    }

    // A single attempt. The sanitizer is made anew each time, so nothing held back from a failed
    // attempt can leak into the next. `has_streamed` turns true only when the sanitizer lets text
    // through; thoughts alone don't set it.
    ai::Completion CallOnce(const Messages& messages, const std::vector<ai::ToolSchema>& tools, bool& has_streamed,
                            base::Time& first, std::string& reasoning) {
        // A default Time means that nothing has come yet, so only the first piece, text or
        // thought, sets it.
        const auto note_first = [&] {
            if (first == base::Time()) first = base::Now();
        };
        StreamSanitizer sanitizer([&](std::string_view text) {
            has_streamed = true;
            transcript_.AddContent(text);
        });
        ai::Request request = RequestFor(config_, messages, tools);
        request.stop = session_.Stop();
        request.onText = [&](std::string_view text) {
            note_first();
            sanitizer.Write(text);
        };
        request.onReasoning = [&](std::string_view text) {
            note_first();
            reasoning += text;
            transcript_.AddThinking(text);
        };
        try {
            ai::Completion completion = services_.completions.Complete(request);
            // The sanitizer may still hold the tail of the text, which has to reach the transcript
            // before the completion is returned.
            sanitizer.Flush();
            transcript_.EndThinking();
            return completion;
        } catch (...) {
            // What a person who has stopped it was reading stays.
            if (session_.Stop().stop_requested()) sanitizer.Flush(false);
            // Thinking is closed on failure as well, before the exception reaches the retry logic
            // or the trace.
            transcript_.EndThinking();
            throw;
        }
    }

    const Profile& profile_;
    const HostServices& services_;
    const WebChatConfig& config_;
    SessionRuns::Run& session_;
    Transcript& transcript_;
    TraceHook* const trace_;
    const bool is_watched_;
};

// The instruction to put a summary in the place of what was said so far.
void CompactSession(const HostServices& services, const std::string& message, bool is_all, const WebChatConfig& config,
                    const SessionRuns::Run& session, Transcript& transcript) {
    // In the place of an earlier message, it also takes that of all that was said behind it.
    const bool replaces = is_all && config.replaces > 0;
    // Saved before the history is loaded, so the rows no longer hold what it replaces and end with
    // this message, which is taken off again below.
    if (replaces) transcript.SaveUserMessage(message, {}, config.replaces);
    std::vector<AgentMessage> rows = LoadHistory(services.messages, config.sessionUid);
    // Marks how far the summary reaches. With history up to id 9, a bare command is stored as 10
    // and the mark becomes 10. When text follows the command, the mark stays at 9, and the text is
    // saved later, behind the summary.
    std::int64_t last_id = rows.empty() ? 0 : rows.back().id;
    if (replaces) rows.pop_back();  // this message
    else if (is_all)
        last_id = services.messages.Add({.sessionId = config.sessionUid, .role = "user", .content = message}).id;

    Messages messages = ReplayHistory(rows);
    // The empty system message fills the place that the prompt has in an ordinary turn, so the
    // history starts at the same index.
    messages.insert(messages.begin(), {.role = "system"});
    std::string reply;
    base::Reason shown;
    try {
        const auto recorder = services.Trace(config, message);
        std::optional<TraceHook> trace;
        if (recorder) trace.emplace(*recorder);
        const auto compacted =
            ForceCompact(messages, config.compaction.window.Room(),
                         QuietCaller(services, config, false, trace ? &*trace : nullptr), session.Stop());
        // Comes before the check for a result, so the trace is also finished when there was
        // nothing to compact.
        if (recorder) recorder->Finish({.stopReason = std::string(stop_reason::kCompletion)});
        if (!compacted)
            return transcript.SaveReply("当前没有可压缩的历史消息。", base::OnPages("agent.nothing_to_compact"));
        services.messages.AddSummaryMessage(config.sessionUid, compacted->summary, last_id);
        base::log::Info("[web_agent] session={} compacted {} messages, tokens_before={}", config.sessionUid,
                        rows.size(), compacted->tokensBefore);
        transcript.Emit("summary", {{"content", compacted->summary}});
        // The count leaves out the command itself: its row was either popped or added after the
        // load.
        reply = fmt::format("上下文已压缩：{} 条历史消息（约 {} tokens）已生成摘要，接下来的对话基于这份摘要继续。",
                            rows.size(), compacted->tokensBefore);
        shown = base::OnPages("agent.compacted")
                    .With("messages", std::to_string(rows.size()))
                    .With("tokens", std::to_string(compacted->tokensBefore));
    } catch (const base::Error& error) {
        // A failure becomes a reply and isn't thrown on. If text came with the command, the turn
        // then continues on the history without a new summary.
        base::log::Warning("[web_agent] session={} compact command failed: {} {}", config.sessionUid, error.what(),
                           error.Cause());
        reply = fmt::format("压缩失败：{}", error.what());
        shown = base::OnPages("agent.compact_failed").With("cause", error.what());
    }
    transcript.SaveReply(reply, shown);
}

}  // namespace

RunResult WebChats::RunWebChat(const std::string& message, const WebStreamCallback& callback,
                               const WebChatConfig& config) {
    // The end of another run, also of one whose process has died and still holds the session for some seconds.
    if (callback && services_.runs.IsSessionRunning(config.sessionUid)) callback("waiting", {});
    // Begun before the session, because its End() is what can break off the wait for the session
    // when the person loses the right to work here.
    const auto work = services_.membersAtWork.Begin(config.project, config.user);
    const auto session = services_.runs.Begin(config.sessionUid, work->End());
    services_.membersAtWork.CheckHere(config.user);  // who may have waited for long
    if (work->End().stop_requested())
        throw base::Failure(base::codes::kPermissionDenied, "the user may no longer work in this project",
                            base::OnPages("agent.lost_right"));
    // The lost right was ruled out just above, so a null session is put down to the shutdown.
    if (!session) base::ThrowInternal("the server is shutting down");
    // It may have been deleted while this run waited for another.
    if (!services_.sessions.GetAgentSession(config.sessionUid))
        base::ThrowInvalid("session not found", base::OnPages("agent.session_gone"));
    // Checked only once the session is held, since the run waited for may have added messages.
    if (config.replaces > 0) services_.messages.CheckUserMessage(config.sessionUid, config.replaces, config.lastSeen);
    const WorkPlace place = services_.places.Of(config, config.agentUid, config.workDir);
    Transcript transcript(services_.messages, config.sessionUid,
                          {services_.places.ProjectSpaceDir(config.project), {place.workDir}}, session->draft,
                          services_.runs.ServerEnds(), callback);

    const SplitMessage split = SplitReservedSlashCommand(message);
    const std::string text(split.rest);
    // With a text, a changed message only takes the place of the earlier one: a summary would hold what it replaces.
    if (split.command == SlashCommand::Compact && (text.empty() || config.replaces == 0)) {
        // Text after the command makes this a first step: the summary is stored, then the turn
        // goes on with that text.
        CompactSession(services_, message, text.empty(), config, *session, transcript);
        if (text.empty()) return {};
    }

    transcript.SaveUserMessage(text, config.images, config.replaces);
    // Loaded after the save, so a replaced message and all behind it are gone. The new message is
    // dropped here and appended again below, with its images.
    std::vector<AgentMessage> rows = LoadHistory(services_.messages, config.sessionUid);
    if (!rows.empty()) rows.pop_back();  // this message

    const auto recorder = services_.Trace(config, text);
    std::optional<TraceHook> trace;
    if (recorder) trace.emplace(*recorder);
    // The lambdas refer to the session and the transcript of this call, so nothing built from them
    // may outlive it.
    const SubAgents sub_agents{.services = services_,
                               .config = config,
                               .stop = session->Stop(),
                               .whyStopped = [&] { return session->WhyStopped(); },
                               .trace = recorder.get(),
                               .progress = [&](const SubAgentStep& step) { transcript.NoteStep(step); }};

    // Questions, inline tools and the section on sub-agents must be settled before
    // BuildSystemPrompt reads the profile.
    Profile profile = services_.profiles.BuildWebProfile(config, place);
    if (!callback) profile.LeaveOutQuestions();
    profile.inlineTools = sub_agents.MakeTools();
    if (!profile.inlineTools.empty()) profile.sections.push_back(SubAgentSection());
    Messages messages = ReplayHistory(rows);
    messages.insert(messages.begin(), {.role = "system", .content = BuildSystemPrompt(profile, services_.tools)});
    messages.push_back({.role = "user", .content = text, .images = config.images});

    ToolContext context = ContextFor(config, place, session->Stop());
    context.isWatched = static_cast<bool>(callback);
    context.outputEmitter = [&](const ToolCall& call, std::string_view piece) { transcript.NoteOutput(call, piece); };
    // Passes a query, not its result, so SeenVersions decides when the stored tool results are
    // read.
    context.seen = std::make_shared<SeenVersions>(
        [&] { return services_.messages.GetToolResults(config.sessionUid, R"(%"currentVersion":%)"); });
    context.followupEmitter = [&](const AskUserPayload& question) { transcript.AskUser(question); };

    WebRun run(profile, services_, config, *session, transcript, trace ? &*trace : nullptr, context.isWatched);
    // The loop's token goes unused, as CallOnce takes the same one from the session.
    const LLMCaller model = [&](const Messages& asked, const std::vector<ai::ToolSchema>& tools,
                                const std::stop_token&) { return run.CallModel(asked, tools); };
    std::vector<Hook*> hooks{&run};
    if (trace) hooks.push_back(&*trace);
    // A steady clock, so a change of the system time can't distort the duration. It is rounded
    // down: 2.9 seconds count as 2.
    const auto began = std::chrono::steady_clock::now();
    RunResult result = RunAgent(services_, config,
                                {profile, services_.tools, context, model,
                                 QuietCaller(services_, config, false, trace ? &*trace : nullptr), hooks},
                                std::move(messages), session->Stop());
    if (result.stopReason == stop_reason::kStopped) {
        base::log::Info("[web_agent] session={} stopped at turn {}", config.sessionUid, result.turns);
        result.whyStopped = StopNoteOf(session->WhyStopped()).shown;
    }
    // RunAgent hands back a failure in `result.error`, so transcript, trace and summary are
    // completed for failed runs too, before it is thrown below.
    transcript.End(result, session->WhyStopped(),
                   std::chrono::floor<std::chrono::seconds>(std::chrono::steady_clock::now() - began).count(),
                   recorder.get());
    if (trace) {
        trace->End(result);
        recorder->Finish(result);
    }
    // The loop may compact more than once; only the last summary is stored.
    if (!result.compactions.empty()) KeepSummary(services_.messages, config.sessionUid, result.compactions.back());
    // The run's own error goes first; gaps in the transcript are reported only for a run that had
    // none.
    if (result.error) std::rethrow_exception(result.error);
    if (transcript.HasGaps())
        throw base::Failure(base::codes::kInternal, "the conversation isn't kept completely",
                            base::OnPages("agent.not_kept"));
    return result;
}

}  // namespace agents
