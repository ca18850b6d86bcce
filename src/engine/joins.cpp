#include "engine/joins.h"

#include <algorithm>

namespace engine {
namespace {

using runs::Instance;
using workflows::Definition;
using Arrivals = runs::BranchCounts::Arrivals;

const Instance& At(const runs::Run& run, int number) { return run.At(static_cast<std::size_t>(number)); }

bool BeginsPass(const Definition& definition, int node) { return definition.At(node).entry == node; }

// The instance that began the innermost pass to which this one and the node belong, -1 outside loops.
int CommonPass(const runs::Run& run, int number, int node) {
    if (number >= 0 && !BeginsPass(run.Definition(), At(run, number).node)) number = At(run, number).pass;
    while (number >= 0 && !run.Definition().IsInCircle(node, At(run, number).node)) number = At(run, number).pass;
    return number;
}

std::pair<int, int> KeyOf(const runs::Run& run, int number, int join) { return {join, CommonPass(run, number, join)}; }

// Whether a branch at one node can come to a join in a loop, or to the one in front of it, without a new pass.
bool LeadsTo(const Definition& definition, int node, int join) {
    if (node == join) return true;
    if (node == Definition::kUnknown || (BeginsPass(definition, node) && definition.IsInCircle(join, node)))
        return false;
    return std::ranges::binary_search(definition.At(node).joinsAhead, join, {}, &Definition::JoinAhead::join);
}

void CountBegun(runs::Run& run, int number) {
    runs::BranchCounts& branches = run.branches;
    const int node = At(run, number).node;
    const Definition::Node& described = run.Definition().At(node);
    ++branches.open[static_cast<std::size_t>(node)];
    if (described.type->joins) {
        // It has started with what had come until then.
        const auto arrived = branches.inPasses.find(KeyOf(run, At(run, number).pass, node));
        if (arrived != branches.inPasses.end() && arrived->second.open == 0) branches.inPasses.erase(arrived);
        branches.reached.erase(node);
    }
    for (const auto& ahead : described.joinsAhead) ++branches.inPasses[KeyOf(run, number, ahead.join)].open;
}

void CountEnded(runs::Run& run, int number) {
    runs::BranchCounts& branches = run.branches;
    const Definition& definition = run.Definition();
    const Instance& instance = At(run, number);
    const std::span<const int> followers = FollowersOf(run, instance);
    const bool was_cancelled = instance.status == runs::Status::Cancel;
    const auto has_arrived = [&](int join) {
        return !was_cancelled && std::ranges::find(followers, join) != followers.end();
    };

    --branches.open[static_cast<std::size_t>(instance.node)];
    for (const auto& ahead : definition.At(instance.node).joinsAhead) {
        Arrivals& arrivals = branches.inPasses[KeyOf(run, number, ahead.join)];
        --arrivals.open;
        const auto leads_there = [&](int follower) { return LeadsTo(definition, follower, ahead.join); };
        if (has_arrived(ahead.join)) arrivals.hasArrived = true;
        else if (!ahead.onlyAfterFailure && instance.next != Instance::kBranchEnded)
            arrivals.lacksOne = arrivals.lacksOne || std::ranges::none_of(followers, leads_there);
    }
    if (was_cancelled) return;
    for (const int follower : followers)
        if (follower != Definition::kUnknown && definition.At(follower).type->joins &&
            !definition.At(follower).isInLoop && !run.HasRun(follower))
            branches.reached.insert(follower);
}

// The branches that have come to a join which doesn't start end there, also for the joins behind it.
void CloseJoin(runs::Run& run, int join, int pass) {
    for (const auto& ahead : run.Definition().At(join).joinsAhead) {
        const auto behind = run.branches.inPasses.find(KeyOf(run, pass, ahead.join));
        if (behind != run.branches.inPasses.end() && !ahead.onlyAfterFailure) behind->second.lacksOne = true;
    }
}

// Whether a join for which something has arrived has still to be decided when nothing more is on its way to it.
bool IsUndecided(const runs::Run& run, int join, const Factory& factory) {
    return WaitsForBranches(run, join, factory) && (run.Definition().At(join).isInLoop || !run.HasRun(join));
}

// Nothing is on its way to a join any more that the ended instance could have reached in its pass.
void Decide(runs::Run& run, std::size_t number, int join, const Factory& factory, std::vector<std::size_t>& ready) {
    const auto key = KeyOf(run, static_cast<int>(number), join);
    const Arrivals arrivals = run.branches.inPasses[key];
    run.branches.inPasses.erase(key);
    if (!arrivals.hasArrived || !IsUndecided(run, join, factory)) return;
    const Definition::Node& node = run.Definition().At(join);
    // Outside loops, a "stop" in one branch also keeps from starting what waits for all.
    const bool lacks_one = arrivals.lacksOne || (!node.isInLoop && run.status == runs::Status::Stopping);
    const bool starts = (factory.WaitsForAll(node) && !lacks_one) || (!node.isInLoop && factory.MayStart(run, join));
    if (!starts) return CloseJoin(run, join, key.second);
    ready.push_back(QueueBehind(run, number, join));
    CountBranches(run, factory);
}

// Nodes on a cycle get a fresh index on every pass; the others share that of the instance which reached them.
int IndexBehind(const runs::Run& run, const Instance& from, int node) {
    if (run.NodeOf(from).isInLoop || run.Definition().At(node).isInLoop) return run.NextIndex(node);
    return run.NewestAt(node, from.index) >= 0 ? run.NextIndex(node) : from.index;
}

}  // namespace

int PassBehind(const runs::Run& run, std::size_t number, int node) {
    const int pass = CommonPass(run, static_cast<int>(number), node);
    const bool begins_another = pass >= 0 && At(run, pass).node == node;
    return begins_another ? CommonPass(run, At(run, pass).pass, node) : pass;
}

std::size_t QueueBehind(runs::Run& run, std::size_t number, int node, int gateway) {
    return run.Queue({.node = node,
                      .index = IndexBehind(run, run.At(number), node),
                      .gateway = gateway,
                      .pass = PassBehind(run, number, node)});
}

std::span<const int> FollowersOf(const runs::Run& run, const Instance& instance) {
    const Definition::Node& node = run.NodeOf(instance);
    if (instance.status == runs::Status::Error && node.app->errorHandler.operation != "ignore") {
        if (instance.next == Instance::kNowhere || node.catcher == Definition::kUnknown) return {};
        return {&node.catcher, 1};
    }
    if (instance.next == Instance::kAllConnections) return node.next;
    if (instance.next == Instance::kNowhere || instance.next == Instance::kBranchEnded) return {};
    return {&instance.next, 1};
}

bool WaitsForBranches(const runs::Run& run, int node, const Factory& factory) {
    const Definition::Node& join = run.Definition().At(node);
    return join.type->joins && (!join.isInLoop || factory.WaitsForAll(join));
}

void CountBranches(runs::Run& run, const Factory& factory) {
    if (!run.Definition().HasJoins()) return;
    runs::BranchCounts& branches = run.branches;
    const bool is_first = branches.open.empty();
    branches.open.resize(run.Definition().Nodes().size());
    for (; branches.counted < run.Instances().size(); ++branches.counted) {
        const int number = static_cast<int>(branches.counted);
        CountBegun(run, number);
        if (runs::IsFinal(run.At(branches.counted).status)) CountEnded(run, number);
    }
    if (!is_first) return;
    // Of a run that was read from its rows, the passes that are over.
    for (const auto& [key, arrivals] : branches.inPasses)
        if (arrivals.open == 0 && arrivals.hasArrived && IsUndecided(run, key.first, factory))
            CloseJoin(run, key.first, key.second);
    std::erase_if(branches.inPasses, [](const auto& pass) { return pass.second.open == 0; });
}

void StartJoins(runs::Run& run, std::size_t number, const Factory& factory, std::vector<std::size_t>& ready) {
    if (!run.Definition().HasJoins()) return;
    CountBranches(run, factory);
    CountEnded(run, static_cast<int>(number));
    const Definition& definition = run.Definition();
    const int node = run.At(number).node;

    std::vector<int> joins;
    for (const auto& ahead : definition.At(node).joinsAhead) joins.push_back(ahead.join);
    const auto waits_on = [&](int join) {
        return run.branches.inPasses[KeyOf(run, static_cast<int>(number), join)].open > 0;
    };
    // One that starts may be on its way to the others.
    while (std::erase_if(joins, waits_on), !joins.empty()) {
        auto first = std::ranges::find_if(joins, [&](int join) {
            return std::ranges::none_of(joins,
                                        [&](int other) { return other != join && LeadsTo(definition, other, join); });
        });
        if (first == joins.end()) first = joins.begin();
        const int join = *first;
        joins.erase(first);
        Decide(run, number, join, factory, ready);
    }

    const std::vector<int> reached(run.branches.reached.begin(), run.branches.reached.end());
    for (const int join : reached)
        if (factory.MayStart(run, join)) {
            ready.push_back(QueueBehind(run, number, join));
            CountBranches(run, factory);
        }
}

void CountCancelled(runs::Run& run, std::size_t number) {
    if (run.Definition().HasJoins()) CountEnded(run, static_cast<int>(number));
}

bool HasGoneTo(const runs::Run& run, const Instance& instance, int node) {
    if (instance.next == Instance::kBranchEnded) return true;
    const std::span<const int> followers = FollowersOf(run, instance);
    return std::ranges::find(followers, node) != followers.end();
}

bool HasOpenInstance(const runs::Run& run, int node) {
    const auto place = static_cast<std::size_t>(node);
    return place < run.branches.open.size() && run.branches.open[place] > 0;
}

bool MayRunAgain(const runs::Run& run, int node) {
    const Definition& definition = run.Definition();
    // Outside loops, a node to which several branches lead runs with the first.
    const auto is_over = [&](int at) {
        const Definition::Node& described = definition.At(at);
        return (described.isJoin || described.type->joins) && !described.isInLoop && run.HasRun(at);
    };
    std::vector<bool> seen(definition.Nodes().size());
    std::vector<int> ways{node};
    while (!ways.empty()) {
        const int to = ways.back();
        ways.pop_back();
        if (is_over(to)) continue;
        for (const int from : definition.At(to).previous) {
            if (HasOpenInstance(run, from)) return true;
            if (seen[static_cast<std::size_t>(from)]) continue;
            seen[static_cast<std::size_t>(from)] = true;
            ways.push_back(from);
        }
    }
    return false;
}

}  // namespace engine
