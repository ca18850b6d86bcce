/*
 * Offers the agents that a run may call as tools, and carries out each call as a quiet run of its
 * own. MakeTools picks the cards, and MakeTool wraps each in a tool that calls Run. Run derives
 * the sub-agent's config from its card and its caller's, waits for RunQuietly, and lets AnswerOf
 * turn the result into text. A failure travels up as an Error and becomes a failed observation for
 * the calling model. The tools hold a pointer to the SubAgents object, which must stay in place
 * until they are done.
 */
#include "agents/hosts/sub_agents.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "agents/hosts/quiet_run.h"
#include "agents/hosts/web_profile.h"
#include "agents/loop/stream_sanitizer.h"
#include "agents/transcripts/done_work.h"
#include "base/error.h"
#include "base/text/values.h"

namespace agents {
namespace {

// The one sub-agent that works on several steps at once; its scripts are made for that.
constexpr std::string_view kExecute = "goal-execute";
constexpr int kMaxExecutes = 3;

// Drops whatever isn't a letter, digit or underscore: "a1-b2" becomes "agent_a1b2". The cast is
// needed because isalnum is undefined for negative values.
std::string ToolName(const std::string& uid) {
    std::string name = "agent_";
    for (const char c : uid)
        if (std::isalnum(static_cast<unsigned char>(c)) || c == '_') name += c;
    return name;
}

std::string DisplayOf(const AgentCard& card) {
    const auto name = base::Trim(card.name);
    return name.empty() ? ToolName(card.uid) : std::string(name);
}

// Tells what the sub-agent does with its tools.
class Progress final : public Hook {
public:
    Progress(const SubAgents& host, SubAgentStep step) : host_(host), step_(std::move(step)) {}

    void OnToolStart(const ToolCall& call) override { Tell(call, nullptr); }
    void OnToolResult(const ToolCall& call, const ToolResult& result) override {
        // A result that ends the run isn't told, so of such a call only the start is heard.
        if (!result.EndsRun()) Tell(call, &result);
    }

private:
    void Tell(const ToolCall& call, const ToolResult* result) {
        if (!host_.progress) return;
        const Tool* const tool = host_.services.tools.Get(call.name);
        // A fresh copy for each event: `step_` holds just what all of them share, the calling
        // tool's id and the agent's name.
        SubAgentStep step = step_;
        step.label = tool && !tool->display.empty() ? tool->display : call.name;
        step.call = call;
        // Null at the start of a call. Otherwise it points to the hook's argument, so whoever
        // keeps the step must copy the result.
        step.result = result;
        host_.progress(step);
    }

    const SubAgents& host_;
    const SubAgentStep step_;
};

constexpr std::string_view kCutOff = "\n\n[The answer ends here: it has reached the model's maximum length.]";

// An exception_ptr can be read only by throwing it again. What doesn't derive from std::exception
// passes on to the caller.
std::string MessageOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return error.what();
    }
}

}  // namespace

// The words go into the error that the calling model reads. Without `whyStopped` the text names no
// cause.
std::string_view SubAgents::WhyStopped() const {
    using Cause = SessionRuns::StopCause;
    if (!whyStopped) return "the agent was stopped";
    switch (whyStopped()) {
        case Cause::Person: return "the user has stopped the agent";
        case Cause::LostRight: return "the user was no longer allowed to work in this project";
        case Cause::LostHold: return "the server couldn't reach its database";
        case Cause::ServerEnd: break;
    }
    return "the server restarted while the agent was at work";
}

// Throws Error when the sub-agent has no answer.
std::string SubAgents::AnswerOf(const RunResult& result) const {
    // An answer that was cut off still counts, but carries a note, so that the calling model
    // doesn't take it for complete.
    if (result.stopReason == stop_reason::kCompletion || result.stopReason == stop_reason::kEndSession)
        return VisibleText(result.completion).append(result.isCutOff ? kCutOff : "");
    // An error comes before the stop reason, as it says more about what went wrong.
    const std::string why = result.error                                 ? MessageOf(result.error)
                            : result.stopReason == stop_reason::kStopped ? std::string(WhyStopped())
                                                                         : "sub-agent stopped: " + result.stopReason;
    base::ThrowInternal(why + WorkOf(result));
}

std::vector<Tool> SubAgents::MakeTools(const std::function<void(const std::string& uid)>& leave_out) const {
    std::vector<Tool> tools;
    for (const std::string& uid : config.subAgents) {
        const auto card = services.cards.FindOwn(uid, config.CardOwner(), config.project);
        // A card made under another agent is a stranger's. With parent "a" it is left out for
        // agent "b" but not for "a". If either uid is empty, the card isn't treated as one.
        const bool is_strangers = card && !card->parentAgentUid.empty() && !config.agentUid.empty() &&
                                  card->parentAgentUid != config.agentUid;
        // The agent itself is refused as well, or it could call itself. Cards that weren't found
        // end in `leave_out` too.
        if (card && !is_strangers && uid != config.agentUid) tools.push_back(MakeTool(*card));
        else if (leave_out) leave_out(uid);
    }
    return tools;
}

Tool SubAgents::MakeTool(const AgentCard& card) const {
    const std::string display = DisplayOf(card);
    const bool is_execute = base::Trim(card.name) == kExecute;
    const auto description = base::Trim(card.description);
    // The name is written as a JSON string, so quotes or line breaks in it can't break the
    // sentence. Only goal-execute isn't sequential, with up to three runs at once.
    return {.name = ToolName(card.uid),
            .display = display,
            .description = fmt::format("Delegate a self-contained task to the {} agent.{}{} This agent cannot see the "
                                       "current conversation, so the task must include every fact it needs. Its final "
                                       "answer is returned as the observation.",
                                       json::Text(json::Value(display)), description.empty() ? "" : " ", description),
            .params = {{.name = "task",
                        .required = true,
                        .description = "What this agent should do, with all required context"}},
            .sequential = !is_execute,
            .concurrency = is_execute ? kMaxExecutes : 0,
            .run = [this, card, display](const ToolContext& leader, const ToolCall& call) {
                const std::string task(base::Trim(call.Str("task")));
                // Set before anything can fail, so that failed calls have a summary too.
                ToolResult result{.argsSummary = json::Text(json::Object{{"agent", display}, {"task", task}})};
                if (task.empty()) {
                    result.observation = "Error: task is required.";
                    result.hasFailed = true;
                    return result;
                }
                try {
                    result.observation = Run(card, leader, call.id, task);
                    // The model is told in words that there was no output, instead of getting an
                    // empty observation.
                    if (result.observation.empty()) result.observation = kNoOutput;
                } catch (const base::Error& error) {
                    result.observation = std::string("Error: ") + error.what();
                    result.hasFailed = true;
                }
                return result;
            }};
}

std::string SubAgents::Run(const AgentCard& card, const ToolContext& leader, const std::string& call_id,
                           const std::string& task) const {
    // The empty last argument leaves the sub-agent without sub-agents of its own, which keeps
    // delegation one level deep.
    WebChatConfig own = BuildWebChatConfig(config, {}, card, {});
    own.temperature = config.temperature;
    // A limit of 0 or less sets none, and the sub-agent then keeps its own.
    if (config.maxTurns > 0) own.maxTurns = config.maxTurns;
    // With "docs" on the card and "src" at the caller, the sub-agent works in "docs", unless the
    // caller must stay in its folder: then it is "src". A blank folder also gives way to the
    // caller's.
    if (config.staysInFolder || base::Trim(own.workDir).empty()) own.workDir = config.workDir;
    const std::string display = DisplayOf(card);
    Progress progress_hook(*this, {.parentCallId = call_id, .agent = display});
    // RunQuietly gets a pointer to it, so it lives here until the run is over.
    std::optional<TraceHook> trace_hook;
    if (trace) trace_hook.emplace(*trace, call_id, display, task);
    const RunResult result = RunQuietly(services, {.config = own,
                                                   .prompt = task,
                                                   .hooks = {&progress_hook},
                                                   .trace = trace_hook ? &*trace_hook : nullptr,
                                                   .stop = stop,
                                                   .leader = leader.seen});
    // Must come before AnswerOf, which throws for a run without an answer and would leave the
    // trace without its end.
    if (trace_hook) trace_hook->End(result, result.completion);
    return AnswerOf(result);
}

}  // namespace agents
