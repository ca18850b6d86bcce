#include "chat/bots/asked_agents.h"

#include <algorithm>

#include "ai/history/chat_history.h"
#include "chat/bots/called_runs.h"
#include "engine/node.h"
#include "runs/runs.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So long an agent may think before its person may go on without it.
constexpr auto kMaxThinking = 60s;

}  // namespace

bool AskedAgents::AreIn(const workflows::Workflow& workflow) {
    std::set<std::int64_t> seen;
    return AreIn(workflow, seen);
}

bool AskedAgents::AreIn(const workflows::Workflow& workflow, std::set<std::int64_t>& seen) {
    if (!seen.insert(workflow.id).second) return false;
    const auto definition = definitions_.Get(std::string(workflows::kByDigest) + workflow.md5);
    return std::ranges::any_of(definition->Nodes(), [&](const workflows::Definition::Node& node) {
        if (node.type->key != kWorkflowCall) return node.type->pool == "agents";
        const engine::Settings settings(node.app->parameters);
        if (settings.Text("operation") != "sync") return false;
        const auto called = workflows_.GetWorkflow(settings.Integer("child_workflow_id"));
        return called && called->project == workflow.project && AreIn(*called, seen);
    });
}

ai::LLMChatHistory AskedAgents::LastSaidIn(const runs::Run& run) {
    ai::LLMChatHistory last = history_.GetLatestLLMChatHistoryByExecutionUid(run.Record().project, run.Uid());
    for (const runs::RunPtr& called : CalledRuns(runs_.Reader(), run))
        if (ai::LLMChatHistory said = LastSaidIn(*called); said.id > last.id) last = std::move(said);
    return last;
}

bool AskedAgents::AreThinking(const std::string& project, const std::string& run, base::Time asked) {
    const auto found = runs_.Reader().GetExecutionById(project, run);
    if (!found || runs::IsFinal(runs::ToStatus(found->execution.status))) return false;
    const runs::RunPtr loaded = runs_.Reader().Load(project, run);
    const ai::LLMChatHistory said = loaded ? LastSaidIn(*loaded) : ai::LLMChatHistory();
    const base::Time since = said.id > 0 ? said.createAt : asked;
    return (said.id == 0 || said.role == "user") && base::Now() - since < kMaxThinking;
}

}  // namespace chat
