#include "chat/bots/bots.h"
#include "chat/bundle.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "engine/node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Gives what a customer has written.
class WeixinKefuTrigger final : public engine::BaseApp {
public:
    WeixinKefuTrigger(const engine::NodeSetup& setup, chat::Bots& bots, const chat::WecomKefu& platform)
        : BaseApp(setup), bots_(bots), platform_(platform) {}

    engine::Outcome Run() override {
        if (!bots_.Find(platform_, Execution().Record().project, Settings().Integer("cred")))
            return Fail(fmt::format("invalid credential id:{} in app name:{}", Settings().Integer("cred"), App().name),
                        base::Because("no_credential").At("cred"));
        return Done(TriggerData());
    }

private:
    chat::Bots& bots_;
    const chat::WecomKefu& platform_;
};

}  // namespace

void AddWeixinKefuTrigger(engine::Factory& factory, const Services& services) {
    factory.Add<WeixinKefuTrigger>("weixin-kefu-trigger", services.chat.bots, services.chat.wecomKefu);
}

}  // namespace nodes
