/*
 * Holds what nodes with an agent share: for whom the agent works, how its loop is traced, and how
 * its result becomes the node's outcome. A node builds its config on Asker, hands its loop to
 * Trace and the result to End; TraceFailure serves a run that failed before its loop. One stop
 * source joins the end of the run and that of the server, and its token reaches the sub-agents as
 * well as the node's own loop.
 */
#include "nodes/ai/agent_node.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "accounts/projects/projects.h"
#include "agents/bundle.h"
#include "agents/hosts/bot_chat.h"
#include "agents/hosts/host_services.h"
#include "agents/hosts/sub_agents.h"
#include "agents/loop/stream_sanitizer.h"
#include "agents/places/chat_folders.h"
#include "agents/places/work_places.h"
#include "base/text/values.h"
#include "workflows/document/live_start.h"
#include "workflows/workflows.h"
#include "workspace/files/run_files.h"

namespace nodes {
namespace {

namespace stop_reason = agents::stop_reason;

// Stands in for the answer when the turns run out. Unless the result also has an error or is cut
// off, End reports Done, so later nodes get this sentence as content.
constexpr const char* kTooManyTurns =
    "The maximum number of ReAct iterations has been reached; the current task is now terminated.";
constexpr const char* kStoppedByRun = "stopped by workflow execution";

}  // namespace

// "Which?" with the options A and B becomes "Which?\n- A\n- B"; without options the question
// stands alone.
std::string QuestionText(const agents::AskUserPayload& question) {
    std::string text = question.question;
    for (const std::string& option : question.options) text += "\n- " + option;
    return text;
}

// Three stop reasons have an answer of their own. Any other falls through to the agent's last
// words, followed by its question if it has asked one.
std::string AnswerOf(const agents::RunResult& result) {
    if (result.stopReason == stop_reason::kCompletion) return agents::VisibleText(result.completion);
    if (result.stopReason == stop_reason::kMaxTurns) return kTooManyTurns;
    if (result.stopReason == stop_reason::kStopped) return kStoppedByRun;
    // Searches from the back, as tool results or other messages may follow the agent's last words.
    // Without an assistant's message the text is empty.
    const auto last =
        std::ranges::find(result.messages.rbegin(), result.messages.rend(), "assistant", &ai::Message::role);
    std::string text = last == result.messages.rend() ? "" : agents::VisibleText(last->content);
    // The blank line is put in only between two texts: "Two files found." and "Which one?" are
    // parted by it, a question alone doesn't begin with it.
    if (result.askUser) text += (text.empty() ? "" : "\n\n") + QuestionText(*result.askUser);
    return text;
}

// A callback runs at once if its token has already been stopped, so stop_ must be declared before
// both: it then exists when they are made and outlasts them.
AgentNode::AgentNode(const engine::NodeSetup& setup, agents::Bundle& agents, workflows::Workflows& workflows)
    : BaseApp(setup),
      agents_(agents),
      workflows_(workflows),
      on_run_stop_(StopToken(), [this] { stop_.request_stop(); }),
      on_server_end_(agents.ending.get_token(), [this] { stop_.request_stop(); }) {}

bool AgentNode::IsForAnybody() const {
    const workflows::Definition& definition = Execution().Definition();
    const auto* const start = workflows::LiveStart(definition.Document(), Execution().Record().triggerApp);
    // Without a start from LiveStart the answer is no; otherwise the start's type decides.
    return start && !definition.At(definition.Find(start->instId)).type->byMembers;
}

agents::Asker AgentNode::Asker() const {
    const runs::Execution& run = Execution().Record();
    // By now it may have passed to another than the run's row names. A document that was never saved is its tester's.
    std::string author = run.workflowId > 0 ? workflows_.GetWorkflowAuthorById(run.workflowId) : "";
    // Also serves a saved workflow for which no author was found.
    if (author.empty()) author = run.user;
    const auto key = agents_.botChats ? agents_.botChats->ConversationOf(Execution()) : std::nullopt;
    const bool is_for_anybody = IsForAnybody();
    std::filesystem::path callers_folder;
    // The person in a chat comes first, even if the run is also a stranger's. A member's run of a
    // workflow that is not open to others leaves the folder empty.
    if (key) callers_folder = agents::ChatFolder(key->platform, key->person);
    else if (run.byStranger || is_for_anybody)
        callers_folder = workspace::RunFiles::FolderOfAgents(Execution().FirstCaller());
    // The user is whom WorksAs names for the author, so the two may differ; agent-app compares the
    // card's owner with the author. Of the flags, hasOnlyChosen follows this run's caller and
    // isForAnybody the workflow's start, so a run can have one without the other.
    return {.user = agents_.hostServices.projects.WorksAs(run.project, author),
            .author = author,
            .project = run.project,
            .mayWrite = true,
            .staysInFolder = true,
            .hasOnlyChosen = run.byStranger,
            .isForAnybody = is_for_anybody,
            .node = {.executionUid = run.uid,
                     .workflowId = run.workflowId,
                     .appInstId = App().instId,
                     .name = App().name,
                     .depth = run.agentDepth,
                     .byStranger = run.byStranger},
            .callersFolder = std::move(callers_folder)};
}

std::string AgentNode::WithSentFiles(const agents::WebChatConfig& config, const std::string& text) const {
    const auto files = agents_.botChats ? agents_.botChats->FilesOf(Execution()) : std::vector<std::string>();
    // Nothing is looked up or copied for a run without files, and the text stays as it was.
    if (files.empty()) return text;
    const agents::WorkPlaces& places = agents_.hostServices.places;
    return places.TakeFiles(places.Of(config, config.agentUid, config.workDir), config.project, files, text);
}

// Reads config.node, which Asker has filled. A workflow that was never saved has the id 0 and gets
// an empty name.
void AgentNode::NameOrigin(agents::WebChatConfig& config) const {
    const std::int64_t workflow = config.node.workflowId;
    config.origin = {.source = "workflow",
                     .workflowId = workflow,
                     .workflowName = workflow > 0 ? workflows_.GetWorkflowNameById(workflow) : "",
                     .executionUid = config.node.executionUid,
                     .nodeKey = config.node.appInstId,
                     .nodeName = config.node.name};
}

// Takes the config by value, since NameOrigin changes it and the caller's must stay as it is.
agents::RunResult AgentNode::Trace(agents::WebChatConfig config, const std::string& prompt, const Work& work) const {
    NameOrigin(config);
    const auto recorder = agents_.hostServices.Trace(config, prompt);
    std::optional<agents::TraceHook> trace;
    // There may be no recorder. The work then gets a null hook and runs just the same.
    if (recorder) trace.emplace(*recorder);
    const agents::SubAgents sub_agents{
        .services = agents_.hostServices, .config = config, .stop = AgentStop(), .trace = recorder.get()};
    try {
        // A sub-agent that can't be used is only warned of; the run goes on without it.
        const auto leave_out = [&](const std::string& uid) {
            Warn(fmt::format("the agent {} can't help: it is gone, or it doesn't belong to \"{}\" in this project", uid,
                             config.author));
        };
        agents::RunResult result = work(sub_agents.MakeTools(leave_out), trace ? &*trace : nullptr);
        if (trace) {
            trace->End(result);
            recorder->Finish(result);
        }
        return result;
    } catch (const base::Error& error) {
        // Closes the record before the error goes on to the caller, which still has to deal with
        // it.
        if (recorder) recorder->Abort(error.what());
        throw;
    }
}

void AgentNode::TraceFailure(agents::WebChatConfig config, const std::string& prompt, const std::string& error) const {
    NameOrigin(config);
    if (const auto recorder = agents_.hostServices.Trace(config, prompt)) recorder->Abort(error);
}

// The order counts: an error comes before a cut-off answer, and that before a stop. Each outcome
// carries the output, so tokens and folder are known after a failure, too.
engine::Outcome AgentNode::End(const agents::WebChatConfig& config, const agents::RunResult& result,
                               AgentOutput output) const {
    output.token = result.promptTokens + result.completionTokens;
    output.runId = Execution().Uid();
    output.folder = agents_.places.FindWorkDir(config.CardOwner(), config.project, config.workDir).value_or("");
    if (result.error) {
        try {
            // Thrown again because an exception_ptr gives its message and reason only once caught.
            std::rethrow_exception(result.error);
        } catch (const std::exception& error) {
            output.content = error.what();
            return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())),
                        json::ToValue(output));
        }
    }
    output.content = AnswerOf(result);
    if (result.isCutOff) return CutOff(json::ToValue(output));
    if (result.stopReason == stop_reason::kStopped) return Interrupted(output.content, json::ToValue(output));
    return Done(json::ToValue(output));
}

// The partial answer stays in the output, and the node is not tried again for it.
engine::Outcome AgentNode::CutOff(json::Value output) {
    return Fail("the answer reached its maximum length", base::Because("model_length"), std::move(output))
        .WithoutRetry();
}

}  // namespace nodes
