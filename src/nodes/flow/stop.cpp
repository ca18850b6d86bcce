#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/runs.h"

namespace nodes {
namespace {

// Ends its branch. The others go on, and then the run ends as stopped.
class Stop final : public engine::BaseApp {
public:
    Stop(const engine::NodeSetup& setup, runs::Runs& runs) : BaseApp(setup), runs_(runs) {}

    engine::Outcome Run() override {
        runs_.MarkStopped(Execution().Uid());
        return EndBranch();
    }

private:
    runs::Runs& runs_;
};

}  // namespace

void AddStop(engine::Factory& factory, const Services& services) { factory.Add<Stop>("stop", services.runs.live); }

}  // namespace nodes
