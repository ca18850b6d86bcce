#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins a run whose caller waits for the output.
class SyncApi final : public engine::BaseApp {
public:
    explicit SyncApi(const engine::NodeSetup& setup) : BaseApp(setup) {
        if (Settings().Trimmed("module").empty() || Settings().Trimmed("method").empty())
            Refuse("Module/Method is required", base::Because("incomplete"));
    }

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddSyncApi(engine::Factory& factory, const Services&) { factory.Add<SyncApi>("sync-api"); }

}  // namespace nodes
