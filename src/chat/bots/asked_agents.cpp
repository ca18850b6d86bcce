/*
 * Finds out whether a run still has an agent at work or on its way to one, so that a chat can tell
 * if an answer is to be expected. The definitions show where agents are, including those in
 * workflows called synchronously, and the instances show how far the run has come. WorkOf joins
 * both and follows called runs recursively. AreThinking adds time limits to its result, while
 * WereThinking judges a stopped run without them.
 */
#include "chat/bots/asked_agents.h"

#include <algorithm>

#include "base/uid.h"
#include "chat/bots/called_runs.h"
#include "engine/node.h"
#include "runs/runs.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// So long people wait for an agent to which a run is still on its way, and so long for one that is at work.
constexpr auto kMaxWay = 60s;
constexpr auto kMaxWork = 10min;

bool IsAgent(const workflows::Definition::Node& node) { return node.type->pool == "agents"; }

// Of a run that was stopped, what was open then.
bool IsOpen(const runs::Run& run, const runs::Instance& instance) {
    return !runs::IsFinal(instance.status) ||
           (instance.status == runs::Status::Stop && run.status == runs::Status::Stop);
}

// A "kept" node that is neither queued nor running has done its part and waits for an outside
// event. Calls of workflows are excepted, since WorkOf follows their runs.
bool WaitsForPeople(const runs::Run& run, std::size_t instance) {
    const workflows::NodeType& type = *run.NodeOf(run.At(instance)).type;
    const runs::Ledger::State state = run.ledger.At(instance);
    return type.effect == "kept" && type.key != kWorkflowCall && state != runs::Ledger::State::Queued &&
           state != runs::Ledger::State::Running;
}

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
    // Workflows may call each other in a circle; visiting each id once makes the recursion end.
    if (!seen.insert(workflow.id).second) return;
    // Fetched by digest, so the nodes are those of the version that this workflow row names.
    const auto definition = definitions_.Get(std::string(workflows::kByDigest) + workflow.md5);
    for (const workflows::Definition::Node& node : definition->Nodes()) {
        if (IsAgent(node)) visit(*node.app);
        if (const auto called = CalledBy(*node.app, workflow.project)) ForEachIn(*called, visit, seen);
    }
}

// Gives the called workflow just for a synchronous call within the same project; any other node or
// call counts as leading to no agent.
std::optional<workflows::Workflow> AskedAgents::CalledBy(const workflows::AppData& node, const std::string& project) {
    if (node.template_ != kWorkflowCall) return std::nullopt;
    const engine::Settings settings(node.parameters);
    if (settings.Text("operation") != "sync") return std::nullopt;
    auto called = workflows_.GetWorkflow(settings.Integer("child_workflow_id"));
    return called && called->project == project ? std::move(called) : std::nullopt;
}

// `leads_to_agent` says that an agent comes after the call in the calling run. Whatever is open in
// the called run is then on the way to that agent, even if the called workflow has none itself.
AskedAgents::Work AskedAgents::WorkOf(const runs::Run& run, bool leads_to_agent) {
    const workflows::Definition& definition = run.Definition();
    std::vector<int> agents;  // and nodes that ask some in another workflow
    // Done before the lock is taken, because it looks up other workflows and their definitions.
    for (int node = 0; node < std::ssize(definition.Nodes()); ++node)
        if (const auto called = CalledBy(*definition.At(node).app, run.Record().project);
            IsAgent(definition.At(node)) || (called && AreIn(*called)))
            agents.push_back(node);
    const auto leads = [&](int from) {
        return leads_to_agent ||
               std::ranges::any_of(agents, [&](int agent) { return definition.IsBehind(agent, from); });
    };
    Work work = Work::None;
    std::vector<std::pair<std::string, bool>> calls;  // and whether something behind them leads to an agent
    {
        // Released before the called runs are loaded and locked in turn, so this code never holds
        // the locks of two runs at once.
        const std::lock_guard lock(run.mutex);
        // Nothing has started yet, so the agents of the definition are all still ahead.
        if (run.Instances().empty() && !agents.empty()) return Work::ToCome;
        for (std::size_t number = 0; number < run.Instances().size(); ++number) {
            const runs::Instance& each = run.At(number);
            // Someone may take days to reply, so a node that waits for people doesn't count as a
            // sign of a working agent.
            if (!IsOpen(run, each) || WaitsForPeople(run, number)) continue;
            // Once an answer is only on its way to the chat, the agent could take the next question.
            if (IsAgent(run.NodeOf(each)) && !each.deadline.IsSet()) return Work::Begun;
            // A call that already has a run is judged by that run, below. Without one, it counts
            // as on its way when the called workflow has agents or one comes after it.
            if (std::string called = CalledRunOf(run, each); !called.empty())
                calls.emplace_back(std::move(called), leads(each.node));
            else if (leads(each.node) ||
                     (!IsAgent(run.NodeOf(each)) && std::ranges::find(agents, each.node) != agents.end()))
                work = Work::ToCome;
        }
    }
    // max relies on the values of Work rising from None through ToCome to Begun. A called run that
    // can't be loaded adds nothing.
    for (const auto& [uid, leads_on] : calls)
        if (const runs::RunPtr called = runs_.Reader().Load(run.Record().project, uid))
            work = std::max(work, WorkOf(*called, leads_on));
    return work;
}

bool AskedAgents::AreThinking(const std::string& project, const std::string& run) {
    const auto found = runs_.Reader().GetExecutionById(project, run);
    // An unknown or finished run has nobody thinking.
    if (!found || runs::IsFinal(runs::ToStatus(found->execution.status))) return false;
    const runs::RunPtr loaded = runs_.Reader().Load(project, run);
    // It is a "fast" one of another process.
    if (!loaded) return base::Now() - base::SnowflakeUidToTime(run) < kMaxWay;
    const Work work = WorkOf(*loaded);
    if (work == Work::None) return false;
    // Taken just now because WorkOf locks the same mutex itself.
    const std::lock_guard lock(loaded->mutex);
    // The first instance is the trigger, and the time limit counts from its end. If it ended 90
    // seconds ago, an agent at work is still waited for (90 s is below 10 min), but one still to
    // come isn't (90 s is above 60 s).
    const runs::Instance* const start = loaded->Instances().empty() ? nullptr : &loaded->Instances().front();
    // Until its trigger has ended, the question waits for those before it.
    return !start || !runs::IsFinal(start->status) ||
           base::Now() - start->endAt < (work == Work::Begun ? kMaxWork : kMaxWay);
}

// Works after the stop because IsOpen treats the stopped instances of a stopped run as open.
bool AskedAgents::WereThinking(const runs::Run& stopped) { return WorkOf(stopped) != Work::None; }

}  // namespace chat
