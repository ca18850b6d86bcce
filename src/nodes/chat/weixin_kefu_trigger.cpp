#include "chat/bots/bots.h"
#include "chat/bundle.h"
#include "chat/messages/agent_turns.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "engine/node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Gives what a customer has written. For an agent, it waits until that has answered what he has asked before: whatever
// he writes until then is one text.
class WeixinKefuTrigger final : public engine::BaseApp, engine::Waits {
public:
    WeixinKefuTrigger(const engine::NodeSetup& setup, chat::Bundle& chat)
        : BaseApp(setup), bots_(chat.bots), platform_(chat.wecomKefu), turns_(chat.agentTurns) {}

    static constexpr std::nullptr_t Cancelled = nullptr;

    engine::Outcome Run() override {
        const auto bot = bots_.Find(platform_, Execution().Record().project, Settings().Integer("cred"));
        if (!bot)
            return Fail(fmt::format("invalid credential id:{} in app name:{}", Settings().Integer("cred"), App().name),
                        base::Because("no_credential").At("cred"));
        json::Value data = TriggerData();
        if (Execution().IsTest() || !data.is_object()) return Done(std::move(data));
        if (const base::Time next = turns_.NextLook(platform_, *bot, Execution().Record()); next != base::Time())
            return Wait().AgainAt(next);
        const std::vector<chat::TelegramMsg> question = turns_.QuestionOf(Execution().Record());
        if (question.size() < 2) return Done(std::move(data));
        std::string text;
        for (const chat::TelegramMsg& each : question)
            if (!each.msg.empty())
                text += (text.empty() ? "" : "\n") +
                        platform_.Read(*bot, json::To<json::Object>(json::Parse(each.msg))).Words();
        return Done(platform_.WithText(std::move(data.get_object()), text));
    }

private:
    chat::Bots& bots_;
    const chat::WecomKefu& platform_;
    chat::AgentTurns& turns_;
};

}  // namespace

void AddWeixinKefuTrigger(engine::Factory& factory, const Services& services) {
    factory.Add<WeixinKefuTrigger>("weixin-kefu-trigger", services.chat);
}

}  // namespace nodes
