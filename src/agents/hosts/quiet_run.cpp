/*
 * Runs an agent from its prompt to its result with nobody watching, and makes the functions by
 * which such a run asks its model. RunQuietly puts the profile, messages and tool context together
 * and hands them to RunAgent with two callers, of which the second never thinks. Each caller
 * retries a failed request and tidies the answer before the loop sees it. The callers refer to the
 * services and the config, so both must outlive them.
 */
#include "agents/hosts/quiet_run.h"

#include <re2/re2.h>

#include <algorithm>

#include "agents/hosts/web_profile.h"
#include "agents/loop/model_retry.h"
#include "agents/loop/stream_sanitizer.h"
#include "agents/places/work_places.h"
#include "agents/tools/platform/seen_versions.h"
#include "ai/models/completions.h"

namespace agents {
namespace {

// Some models write as text that the session ends.
void TakeEndOfSession(ai::Completion& completion, const std::vector<ai::ToolSchema>& tools) {
    constexpr const char* kTool = "end_session";
    // Matches only at the very end of the text and at the start of a line: "Done.\n<end_session/>"
    // becomes "Done." and a call, while a tag within a sentence stays.
    static const RE2 kEnd(R"((?:^|\n)\s*<end_session\s*(?:/>|>\s*</end_session>)\s*$)");
    if (std::ranges::find(tools, kTool, &ai::ToolSchema::name) == tools.end()) return;
    // Real calls are checked first, because Replace already changes the text when it matches.
    if (!completion.toolCalls.empty() || !RE2::Replace(&completion.text, kEnd, "")) return;
    completion.toolCalls.emplace_back().name = kTool;
}

// Some models write the call of a tool as text. Nobody runs it, and whoever reads the answer has no use for it.
void HideWrittenCalls(ai::Completion& completion, const Tools& tools) {
    std::string visible = VisibleText(completion.text, tools.Names());
    // Compared with what is visible without the tools' names, so the text changes only if a
    // written call was found. Otherwise it stays as the model wrote it.
    if (visible != VisibleText(completion.text)) completion.text = std::move(visible);
}

}  // namespace

LLMCaller QuietCaller(const HostServices& services, const WebChatConfig& config, bool thinking, TraceHook* trace,
                      std::function<void(const std::string&)> on_draft) {
    const LLMCaller caller = [&services, &config, thinking, on_draft = std::move(on_draft)](
                                 const Messages& messages, const std::vector<ai::ToolSchema>& tools,
                                 const std::stop_token& stop) {
        return CallLLMWithRetry(
            [&] {
                // Made anew in each try, so a retry doesn't append to the draft of the try that
                // failed.
                std::string draft;
                StreamSanitizer visible([&](std::string_view text) { on_draft(draft += text); },
                                        services.tools.Names());
                ai::Request request = RequestFor(config, messages, tools);
                request.thinking = thinking;
                request.stop = stop;
                if (on_draft) request.onText = [&](std::string_view text) { visible.Write(text); };
                ai::Completion answer = services.completions.Complete(request);
                // The ending must be looked for while the text is still untouched, before written
                // calls are hidden.
                TakeEndOfSession(answer, tools);
                HideWrittenCalls(answer, services.tools);
                return answer;
            },
            {}, stop);
    };
    if (!trace) return caller;
    return [&config, trace, caller](const Messages& messages, const std::vector<ai::ToolSchema>& tools,
                                    const std::stop_token& stop) {
        // The record lies around the retries, so all tries of one question count as one.
        return trace->Record(config.product, config.model, messages, tools,
                             [&](base::Time&, std::string&) { return caller(messages, tools, stop); });
    };
}

RunResult RunQuietly(const HostServices& services, const QuietRun& run) {
    const WebChatConfig& config = run.config;
    const WorkPlace place = services.places.Of(config, config.agentUid, config.workDir);
    Profile profile = services.profiles.BuildWebProfile(config, place);
    // Nobody is there to answer. This and the changes below must come before the system prompt is
    // built from the profile.
    profile.LeaveOutQuestions();
    profile.inlineTools = run.inlineTools;
    if (!run.inlineTools.empty()) profile.sections.push_back(SubAgentSection());

    Messages messages = run.history;
    messages.insert(messages.begin(), {.role = "system", .content = BuildSystemPrompt(profile, services.tools)});
    messages.push_back({.role = "user", .content = run.prompt});

    ToolContext context = ContextFor(config, place, run.stop);
    // Built on what the calling agent has seen; without a leader the context stays as ContextFor
    // made it.
    if (run.leader) context.seen = std::make_shared<SeenVersions>(run.leader);
    std::vector<Hook*> hooks = run.hooks;
    if (run.trace) hooks.push_back(run.trace);
    return RunAgent(services, config,
                    {profile, services.tools, context, QuietCaller(services, config, config.enableThinking, run.trace),
                     QuietCaller(services, config, false, run.trace), hooks},
                    std::move(messages), run.stop);
}

}  // namespace agents
