#include "chat/bundle.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/run_chats.h"
#include "chat/telegram/inline_buttons.h"
#include "chat/telegram/update.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Waits until somebody presses a button that leads here. It may have been pressed before.
class ReceiveInlineKeyboardEvent final : public engine::BaseApp, engine::Waits {
public:
    ReceiveInlineKeyboardEvent(const engine::NodeSetup& setup, chat::Bundle& chat) : BaseApp(setup), chat_(chat) {}

    engine::Outcome Run() override {
        const runs::InstanceKey key = Key();
        if (auto press = Answer())
            return Pressed(*press).Writing(
                [key](storage::Connection& connection) { chat::AwaitedReplies::Remove(connection, key); });
        if (auto button = chat_.inlineButtons.FindPress(key.project, key.executionUid, key.nodeId))
            return Pressed(button->press).Writing([key, id = button->id](storage::Connection& connection) {
                chat::InlineButtons::Take(connection, id);
                chat::AwaitedReplies::Remove(connection, key);
            });
        const chat::WaitForReplyAppInst row{.project = key.project,
                                            .executionUid = key.executionUid,
                                            .nodeId = key.nodeId,
                                            .index = key.index,
                                            .loopIndex = key.loopIndex,
                                            .credHash = key.executionUid,
                                            .receiver = key.nodeId,
                                            .token = Token()};
        if (chat_.replies.TurnOf(row) != chat::AwaitedReplies::Turn::NotStored) return Wait();
        return Wait().Writing([&replies = chat_.replies, row](storage::Connection& connection) {
            replies.AddWaitForReplyAppInst(connection, row);
        });
    }

    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason) {
        chat::AwaitedReplies::Remove(connection, key);
    }

private:
    // Who has pressed it waits for an answer anew.
    engine::Outcome Pressed(const std::string& press) const {
        json::Value update = engine::StrToJsonObj(press);
        if (const json::Object* const object = update.if_object())
            chat_.runChats.NoteReply(Execution(), std::to_string(chat::PressedButton::Read(*object).chat));
        return Done(std::move(update));
    }

    chat::Bundle& chat_;
};

}  // namespace

void AddReceiveInlineKeyboardEvent(engine::Factory& factory, const Services& services) {
    factory.Add<ReceiveInlineKeyboardEvent>("receive-inline-keyboard-event", services.chat);
}

}  // namespace nodes
