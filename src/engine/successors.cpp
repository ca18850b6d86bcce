#include "engine/successors.h"

#include "engine/conditions/stop_condition.h"
#include "runs/live/document.h"
#include "runs/live/run_log.h"

namespace engine {
namespace {

using workflows::Definition;

bool RunsAgain(runs::Run& run, const runs::Instance& instance, accounts::EnvVars& environment) {
    const workflows::LoopHandler& handler = run.NodeOf(instance).app->loopHandler;
    if (handler.loopType != "for" || handler.maxIteration <= instance.loopIndex + 1) return false;
    if (!handler.enableStopCond) return true;
    try {
        return !EvaluateStopCondition({.run = run, .instance = instance, .environment = environment});
    } catch (const storage::Unavailable& outage) {
        // A further pass could do what the condition is there to prevent.
        FailRun(run, fmt::format("the stop condition of \"{}\" can't be read: {}", run.NodeOf(instance).app->name,
                                 outage.what()));
        return false;
    } catch (const base::Error& error) {
        // The maximum count still ends the repetition.
        if (instance.IsLogged()) runs::WorkflowError(run.Uid(), "evaluate stop condition error: {}", error.what());
        return true;
    }
}

// The nodes that the outcome leads to, `kUnknown` for an id that names none.
std::vector<int> Next(const runs::Run& run, const Definition::Node& node, const Outcome& outcome) {
    if (outcome.successor) return {*outcome.successor};
    if (node.type->choosesSuccessor) return {};
    std::optional<std::string> outlet = outcome.outlet;
    // A node that was skipped or whose failure is ignored has not chosen: its last outlet is for everything else.
    if (!outlet && !node.type->outlets.empty()) outlet = node.type->outlets.back();
    if (!outlet) return node.next;
    const std::string inst_id = Settings(node.app->parameters).Text(*outlet);
    if (inst_id.empty()) return {};
    return {run.Definition().Find(inst_id)};
}

// Nodes on a cycle get a fresh index on every pass; the others share that of the instance which reached them.
int IndexFor(const runs::Run& run, const Definition::Node& from, int index, int successor) {
    if (from.isInLoop || run.Definition().At(successor).isInLoop) return run.NextIndex(successor);
    const auto& passes = run.Passes(successor);
    const auto place = static_cast<std::size_t>(index);
    return place < passes.size() && passes[place] >= 0 ? run.NextIndex(successor) : index;
}

bool HasCaughtFailure(const runs::Run& run, int node) {
    const runs::Instance* newest = run.Newest(node);
    return newest && newest->status == runs::Status::Error &&
           run.NodeOf(*newest).app->errorHandler.operation == "catch";
}

}  // namespace

bool MayBegin(const runs::Run& run, int node, const Factory& factory) {
    const Definition::Node& next = run.Definition().At(node);
    const bool joins = next.isJoin || factory.IsJoin(next.app->template_);
    return !joins || next.isInLoop || (!run.HasRun(node) && factory.MayStart(run, node));
}

void FailRun(runs::Run& run, std::string reason) {
    if (!run.error.empty()) return;
    run.error = std::move(reason);
    run.MarkDirty();
}

std::size_t QueueWithData(runs::Run& run, int node, std::string data) {
    return run.Queue({.node = node, .index = run.NextIndex(node), .triggerData = std::move(data)});
}

void CancelOtherBranches(runs::Run& run, std::size_t number) {
    const int gateway = run.At(number).gateway;
    if (gateway < 0) return;
    for (auto other = static_cast<std::size_t>(gateway) + 1; other < run.Instances().size(); ++other)
        if (other != number && run.At(other).gateway == gateway)
            run.Cancel(other, runs::Status::Cancel, runs::CancelReason::LostRace);
}

void QueueSuccessors(runs::Run& run, std::size_t number, const Outcome& outcome, const Factory& factory,
                     accounts::EnvVars& environment, std::vector<std::size_t>& ready) {
    // This reference stays valid while other instances are queued.
    const runs::Instance& instance = run.At(number);
    const Definition::Node& node = run.NodeOf(instance);
    const auto& document = run.Definition().Document();
    const std::string& end = run.Record().endAppInstId.empty() ? document.endAppInstId : run.Record().endAppInstId;
    if (!end.empty() && node.app->instId == end) return;

    if (RunsAgain(run, instance, environment)) {
        ready.push_back(run.Queue({.node = instance.node,
                                   .index = instance.index,
                                   .loopIndex = instance.loopIndex + 1,
                                   .gateway = instance.gateway}));
        return;
    }

    for (const int successor : Next(run, node, outcome)) {
        if (successor == Definition::kUnknown) {
            const std::string reason =
                fmt::format("\"{}\" ({}) leads to a node that does not exist", node.app->name, node.app->instId);
            runs::WorkflowError(run.Uid(), "{}", reason);
            FailRun(run, reason);
            continue;
        }
        const Definition::Node& next = run.Definition().At(successor);
        if (!MayBegin(run, successor, factory)) {
            if (run.HasRun(successor) && (node.isAfterFailure || HasCaughtFailure(run, successor)))
                runs::WorkflowWarn(run.Uid(),
                                   "the branch from {} back to {} is dropped: a node that has run doesn't run again",
                                   node.app->name, next.app->name);
            continue;
        }
        if (next.isInLoop && run.NextIndex(successor) == 1 && !runs::IsFinal(run.Newest(successor)->status))
            runs::WorkflowWarn(run.Uid(), "{} is part of a cycle and runs once for each branch that reaches it",
                               next.app->name);
        ready.push_back(run.Queue({.node = successor,
                                   .index = IndexFor(run, node, instance.index, successor),
                                   .gateway = outcome.race ? static_cast<int>(number) : -1}));
    }
}

}  // namespace engine
