#include "nodes/nodes.h"

namespace nodes {
namespace {

// Begins the branch that follows on a failure which nothing else deals with.
class ErrorTrigger final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override { return Done(engine::StrToJsonObj(Instance().triggerData)); }
};

}  // namespace

void AddErrorTrigger(engine::Factory& factory, const Services&) { factory.Add<ErrorTrigger>("error-trigger"); }

}  // namespace nodes
