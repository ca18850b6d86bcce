#include <algorithm>

#include "nodes/nodes.h"

namespace nodes {
namespace {

// Joins branches: decides, whenever one of them arrives, whether enough of the nodes before it have finished.
class AggregationCondition final : public engine::BaseApp, engine::Joins {
public:
    using BaseApp::BaseApp;

    // The caller has locked the run.
    static bool MayStart(const runs::Run& run, int node) {
        const engine::Settings settings(run.Definition().At(node).parameters);
        const std::vector<int>& previous = run.Definition().At(node).previous;
        const auto has_finished = [&](int before) { return HasFinished(run, before, node); };

        const std::string relation = settings.Text("relation");
        if (relation == "all") return std::ranges::all_of(previous, has_finished);
        if (relation == "any") return std::ranges::any_of(previous, has_finished) || HasCaught(run, node);
        const json::Value* list = settings.Find("prev_instid_list");
        if (!list || !list->is_array()) return true;
        return std::ranges::all_of(previous, [&](int before) {
            const json::Value inst_id(run.Definition().At(before).app->instId);
            return std::ranges::count(list->get_array(), inst_id) == 0 || has_finished(before);
        });
    }

    engine::Outcome Run() override {
        return Done(ReadRun([this](const runs::Run& run) { return MayStart(run, Instance().node); }));
    }

private:
    // Whether a failure has led here.
    static bool HasCaught(const runs::Run& run, int join) {
        for (int node = 0; node < static_cast<int>(run.Definition().Nodes().size()); ++node) {
            const runs::Instance* newest = run.Newest(node);
            if (newest && newest->status == runs::Status::Error && Catches(run, node, join)) return true;
        }
        return false;
    }
    static bool Catches(const runs::Run& run, int node, int join) { return run.Definition().At(node).catcher == join; }

    // However often a node runs, it has finished when none of its passes is open and the newest one went well, or its
    // failure leads here.
    static bool HasFinished(const runs::Run& run, int node, int join) {
        const runs::Instance* newest = run.Newest(node);
        if (!newest) return false;
        const bool failed = newest->status == runs::Status::Error;
        if (failed && run.NodeOf(*newest).app->errorHandler.operation != "ignore" && !Catches(run, node, join))
            return false;
        if (!failed && newest->status != runs::Status::Done && newest->status != runs::Status::Ignore) return false;
        return std::ranges::all_of(run.Passes(node), [&](int pass) {
            return pass < 0 || runs::IsFinal(run.At(static_cast<std::size_t>(pass)).status);
        });
    }
};

}  // namespace

void AddAggregationCondition(engine::Factory& factory, const Services&) {
    factory.Add<AggregationCondition>("aggregation-condition");
}

}  // namespace nodes
