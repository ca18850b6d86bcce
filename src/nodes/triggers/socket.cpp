#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins a run with what happened at a TCP or UDP port: the action, the bytes and the peer's address.
class Socket final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddSocket(engine::Factory& factory, const Services&) { factory.Add<Socket>("socket"); }

}  // namespace nodes
