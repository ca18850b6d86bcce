#include "accounts/accounts.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "nodes/chat/telegram/telegram_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

class ForwardMessage final : public TelegramNode {
public:
    ForwardMessage(const engine::NodeSetup& setup, accounts::Accounts& accounts, chat::RunChats& chats,
                   http::Client& client, const config::CmdFlag& settings)
        : TelegramNode(setup, accounts.credentials, client, settings), chats_(chats) {
        if (Settings().Count() != 4)
            base::ThrowInvalid("invalid parameters, credential/chat_id/from_chat_id/message_id is required");
        for (const std::string_view key : {"chat_id", "from_chat_id", "message_id"})
            if (Id(key) == 0) Refuse("chat_id/from_chat_id/message_id should be set", base::Because("empty").At(key));
    }

    engine::Outcome Run() override try {
        SendOnce([this] {
            telegram_.Call(
                bot_.accessToken, "forwardMessage",
                {{"chat_id", Id("chat_id")}, {"from_chat_id", Id("from_chat_id")}, {"message_id", Id("message_id")}},
                StopToken());
        });
        chats_.NoteAnswer(Execution(), std::to_string(Id("chat_id")));
        return Done("ok");
    } catch (const base::Error& error) {
        return Unsent(error, chats_, std::to_string(Id("chat_id")));
    }

private:
    chat::RunChats& chats_;
};

}  // namespace

void AddForwardTelegramMessage(engine::Factory& factory, const Services& services) {
    factory.Add<ForwardMessage>("forward-telegram-message", services.accounts, services.chat.runChats, services.client,
                                services.settings);
}

}  // namespace nodes
