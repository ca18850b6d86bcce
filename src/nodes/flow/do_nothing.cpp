#include "nodes/nodes.h"

namespace nodes {
namespace {

// Passes the run on. What sets these kinds apart is in their descriptions.
class DoNothing final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return Done(); }
};

}  // namespace

void AddDoNothing(engine::Factory& factory, const Services&) {
    for (const char* key : {"do-nothing", "end-for-loop", "parallel", "start-trigger"}) factory.Add<DoNothing>(key);
}

}  // namespace nodes
