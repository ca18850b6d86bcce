#include <algorithm>

#include "engine/joins.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Joins branches: goes on when enough of the nodes before it have finished.
class AggregationCondition final : public engine::BaseApp, engine::Joins {
public:
    using BaseApp::BaseApp;

    // The caller has locked the run.
    static bool MayStart(const runs::Run& run, int node) {
        const engine::Settings settings(run.Definition().At(node).parameters);
        const std::vector<int>& previous = run.Definition().At(node).previous;
        const auto has_finished = [&](int before) { return HasFinished(run, before, node); };
        const auto has_arrived = [&](int before) { return HasArrived(run, before, node); };

        if (WaitsForAll(settings)) return std::ranges::all_of(previous, has_arrived);
        if (settings.Text("relation") == "any")
            return std::ranges::any_of(previous, has_finished) || HasCaught(run, node);
        const json::Value* list = settings.Find("prev_instid_list");
        if (!list || !list->is_array()) return true;
        return std::ranges::all_of(previous, [&](int before) {
            const json::Value inst_id(run.Definition().At(before).app->instId);
            return std::ranges::count(list->get_array(), inst_id) == 0 || has_arrived(before);
        });
    }
    static bool WaitsForAll(const engine::Settings& settings) { return settings.Text("relation") == "all"; }

    engine::Outcome Run() override {
        if (WaitsForAll(Settings())) return Done(true);
        return Done(ReadRun([this](const runs::Run& run) { return MayStart(run, Instance().node); }));
    }

private:
    // Whether a failure has led here.
    static bool HasCaught(const runs::Run& run, int join) {
        for (int node = 0; node < static_cast<int>(run.Definition().Nodes().size()); ++node) {
            const runs::Instance* newest = run.Newest(node);
            if (newest && newest->status == runs::Status::Error && run.Definition().At(node).catcher == join)
                return true;
        }
        return false;
    }

    // However often a node runs, it has finished when none of its passes is open and the newest one went well, or its
    // failure leads here.
    static bool HasFinished(const runs::Run& run, int node, int join) {
        const runs::Instance* newest = run.Newest(node);
        if (!newest || engine::HasOpenInstance(run, node)) return false;
        if (newest->status == runs::Status::Error)
            return run.NodeOf(*newest).app->errorHandler.operation == "ignore" ||
                   run.Definition().At(node).catcher == join;
        return newest->status == runs::Status::Done || newest->status == runs::Status::Ignore;
    }

    // Outside loops, its branch must also have taken the way here, and come for the last time.
    static bool HasArrived(const runs::Run& run, int node, int join) {
        if (!HasFinished(run, node, join)) return false;
        return run.Definition().At(join).isInLoop ||
               (engine::HasGoneTo(run, *run.Newest(node), join) && !engine::MayRunAgain(run, node));
    }
};

}  // namespace

void AddAggregationCondition(engine::Factory& factory, const Services&) {
    factory.Add<AggregationCondition>("aggregation-condition");
}

}  // namespace nodes
