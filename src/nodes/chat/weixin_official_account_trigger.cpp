#include "nodes/nodes.h"

namespace nodes {
namespace {

// Gives what somebody has written to an official account, also where it looks like JSON.
class WeixinOfficialAccountTrigger final : public engine::BaseApp {
public:
    using BaseApp::BaseApp;

    engine::Outcome Run() override {
        return Done(
            json::Value(Execution().IsTest() ? Settings().Text("debug_data") : Execution().Record().triggerData));
    }
};

}  // namespace

void AddWeixinOfficialAccountTrigger(engine::Factory& factory, const Services&) {
    factory.Add<WeixinOfficialAccountTrigger>("weixin-official-account-trigger");
}

}  // namespace nodes
