#include "nodes/nodes.h"

namespace nodes {
namespace {

// Starts branches that compete: the first whose first node finishes goes on.
class EventGateway final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return {.race = true}; }
};

}  // namespace

void AddEventGateway(engine::Factory& factory, const Services&) { factory.Add<EventGateway>("event-gateway"); }

}  // namespace nodes
