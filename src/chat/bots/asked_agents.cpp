#include "chat/bots/asked_agents.h"

#include <algorithm>

#include "chat/bots/called_runs.h"
#include "engine/node.h"
#include "runs/runs.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So long people wait for an agent whose turn in its run hasn't come, perhaps since the run takes another way, and so
// long for one that is at work.
constexpr auto kMaxBeginning = 60s;
constexpr auto kMaxWork = 10min;

bool IsAgent(const workflows::Definition::Node& node) { return node.type->pool == "agents"; }

// Once an answer is only on its way to the chat, the agent could take the next question.
bool IsAtWork(const runs::Instance& instance) { return !runs::IsFinal(instance.status) && !instance.deadline.IsSet(); }

}  // namespace

bool AskedAgents::AreIn(const workflows::Workflow& workflow) {
    bool found = false;
    ForEachIn(workflow, [&](const workflows::AppData&) { found = true; });
    return found;
}

void AskedAgents::ForEachIn(const workflows::Workflow& workflow, const Visit& visit) {
    std::set<std::int64_t> seen;
    ForEachIn(workflow, visit, seen);
}

void AskedAgents::ForEachIn(const workflows::Workflow& workflow, const Visit& visit, std::set<std::int64_t>& seen) {
    if (!seen.insert(workflow.id).second) return;
    const auto definition = definitions_.Get(std::string(workflows::kByDigest) + workflow.md5);
    for (const workflows::Definition::Node& node : definition->Nodes()) {
        if (IsAgent(node)) visit(*node.app);
        if (node.type->key != kWorkflowCall) continue;
        const engine::Settings settings(node.app->parameters);
        if (settings.Text("operation") != "sync") continue;
        const auto called = workflows_.GetWorkflow(settings.Integer("child_workflow_id"));
        if (called && called->project == workflow.project) ForEachIn(*called, visit, seen);
    }
}

AskedAgents::Progress AskedAgents::ProgressOf(const runs::Run& run) {
    Progress progress = Progress::NotBegun;
    {
        const std::lock_guard lock(run.mutex);
        for (const runs::Instance& each : run.Instances())
            if (IsAgent(run.NodeOf(each)))
                progress = std::max(progress, IsAtWork(each) ? Progress::AtWork : Progress::Done);
    }
    for (const runs::RunPtr& called : CalledRuns(runs_.Reader(), run))
        progress = std::max(progress, ProgressOf(*called));
    return progress;
}

bool AskedAgents::AreThinking(const std::string& project, const std::string& run, base::Time asked) {
    const auto found = runs_.Reader().GetExecutionById(project, run);
    if (!found || runs::IsFinal(runs::ToStatus(found->execution.status))) return false;
    const runs::RunPtr loaded = runs_.Reader().Load(project, run);
    const Progress progress = loaded ? ProgressOf(*loaded) : Progress::NotBegun;
    if (progress == Progress::Done) return false;
    return base::Now() - asked < (progress == Progress::AtWork ? kMaxWork : kMaxBeginning);
}

}  // namespace chat
