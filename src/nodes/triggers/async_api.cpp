#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins a run whose caller asks for the output later.
class AsyncApi final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return Done(TriggerData()); }
};

}  // namespace

void AddAsyncApi(engine::Factory& factory, const Services&) { factory.Add<AsyncApi>("async-api"); }

}  // namespace nodes
