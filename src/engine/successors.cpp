/*
 * Decides how a run goes on behind an instance. QueueSuccessors ends the branch at the end node,
 * queues another pass of a repeated node, or settles the instance's next and queues the followers
 * that MayBegin lets through, adding their numbers to ready. FailRun records why a run fails, and
 * CancelOtherBranches settles a race among instances that share a gateway.
 */
#include "engine/successors.h"

#include "engine/conditions/stop_condition.h"
#include "engine/joins.h"
#include "runs/live/document.h"
#include "runs/live/run_log.h"

namespace engine {
namespace {

using workflows::Definition;

bool RunsAgain(runs::Run& run, const runs::Instance& instance, accounts::EnvVars& environment) {
    const workflows::LoopHandler& handler = run.NodeOf(instance).app->loopHandler;
    // With maxIteration 3, loopIndex 0 and 1 may be followed by another pass and 2 may not. The
    // stop condition is evaluated only when a pass is left.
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

// With which node the run goes on (`runs::Instance::next`).
int NextOf(const runs::Run& run, const Definition::Node& node, const Outcome& outcome) {
    // A successor given by the outcome goes before all else. A type that chooses its successor but
    // has given none ends the branch.
    if (outcome.successor) return *outcome.successor;
    if (node.type->choosesSuccessor) return runs::Instance::kNowhere;
    std::optional<std::string> outlet = outcome.outlet;
    // A node that was skipped or whose failure is ignored has not chosen: its last outlet is for everything else.
    if (!outlet && !node.type->outlets.empty()) outlet = node.type->outlets.back();
    if (!outlet) return runs::Instance::kAllConnections;
    // The outlet is the name of a setting, which holds the instance id of the node to go to. An
    // empty one ends the branch.
    const std::string inst_id = Settings(node.app->parameters).Text(*outlet);
    return inst_id.empty() ? runs::Instance::kNowhere : run.Definition().Find(inst_id);
}

bool HasCaughtFailure(const runs::Run& run, int node) {
    const runs::Instance* newest = run.Newest(node);
    return newest && newest->status == runs::Status::Error &&
           run.NodeOf(*newest).app->errorHandler.operation == "catch";
}

}  // namespace

// A join outside a loop begins just once, even if further branches reach it later.
bool MayBegin(const runs::Run& run, int node, const Factory& factory) {
    const Definition::Node& next = run.Definition().At(node);
    return !WaitsForBranches(run, node, factory) && (!next.isJoin || next.isInLoop || !run.HasRun(node));
}

// The first reason stays; later calls change nothing.
void FailRun(runs::Run& run, std::string reason) {
    if (!run.error.empty()) return;
    run.error = std::move(reason);
    run.MarkDirty();
}

std::size_t QueueWithData(runs::Run& run, int node, std::string data, int pass) {
    return run.Queue({.node = node, .index = run.NextIndex(node), .pass = pass, .triggerData = std::move(data)});
}

void CancelOtherBranches(runs::Run& run, std::size_t number) {
    const int gateway = run.At(number).gateway;
    if (gateway < 0) return;
    // Instances of a race are queued after their gateway, so the search starts behind it. With
    // gateway 4 and winner 6, an unfinished 5 or 7 of the same gateway is cancelled.
    for (auto other = static_cast<std::size_t>(gateway) + 1; other < run.Instances().size(); ++other)
        if (other != number && run.At(other).gateway == gateway && !runs::IsFinal(run.At(other).status)) {
            // The loser's next names the node that won.
            run.At(other).next = run.At(number).node;
            run.Cancel(other, runs::Status::Cancel, runs::CancelReason::LostRace);
            CountCancelled(run, other);
        }
}

void QueueSuccessors(runs::Run& run, std::size_t number, const Outcome& outcome, const Factory& factory,
                     accounts::EnvVars& environment, std::vector<std::size_t>& ready) {
    // This reference stays valid while other instances are queued.
    runs::Instance& instance = run.At(number);
    const Definition::Node& node = run.NodeOf(instance);
    const auto& document = run.Definition().Document();
    // An end node set for the run goes before that of the document.
    const std::string& end = run.Record().endAppInstId.empty() ? document.endAppInstId : run.Record().endAppInstId;
    // This comes before RunsAgain, so the end node isn't repeated, whatever its loop settings say.
    if (!end.empty() && node.app->instId == end) {
        instance.next = runs::Instance::kNowhere;
        return;
    }

    if (RunsAgain(run, instance, environment)) {
        instance.next = instance.node;
        // The new pass keeps the gateway and so stays in the same race. Followers are queued only
        // when no pass is left.
        ready.push_back(run.Queue({.node = instance.node,
                                   .index = instance.index,
                                   .loopIndex = instance.loopIndex + 1,
                                   .gateway = instance.gateway,
                                   .pass = instance.pass}));
        return;
    }

    instance.next = NextOf(run, node, outcome);
    for (const int successor : FollowersOf(run, instance)) {
        if (successor == Definition::kUnknown) {
            const std::string reason =
                fmt::format("\"{}\" ({}) leads to a node that does not exist", node.app->name, node.app->instId);
            runs::WorkflowError(run.Uid(), "{}", reason);
            FailRun(run, reason);
            continue;
        }
        const Definition::Node& next = run.Definition().At(successor);
        if (!MayBegin(run, successor, factory)) {
            // A follower that has not run yet and merely waits for other branches is held back
            // without a warning.
            if (run.HasRun(successor) && (node.isAfterFailure || HasCaughtFailure(run, successor)))
                runs::WorkflowWarn(run.Uid(),
                                   "the branch from {} back to {} is dropped: a node that has run doesn't run again",
                                   node.app->name, next.app->name);
            continue;
        }
        // At NextIndex 1 the coming instance is the second, so later rounds of the cycle don't
        // repeat the warning.
        if (next.isInLoop && run.NextIndex(successor) == 1 && !runs::IsFinal(run.Newest(successor)->status))
            runs::WorkflowWarn(run.Uid(), "{} is part of a cycle and runs once for each branch that reaches it",
                               next.app->name);
        // Without a race the gateway is -1, which CancelOtherBranches passes over.
        ready.push_back(QueueBehind(run, number, successor, outcome.race ? static_cast<int>(number) : -1));
    }
}

}  // namespace engine
