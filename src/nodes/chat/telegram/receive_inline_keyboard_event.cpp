#include "chat/bundle.h"
#include "chat/messages/awaited_replies.h"
#include "chat/telegram/inline_buttons.h"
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
            return Done(engine::StrToJsonObj(*std::move(press))).Writing([key](storage::Connection& connection) {
                chat::AwaitedReplies::Remove(connection, key);
            });
        if (auto button = chat_.inlineButtons.FindPress(key.project, key.executionUid, key.nodeId))
            return Done(engine::StrToJsonObj(button->press))
                .Writing([key, id = button->id](storage::Connection& connection) {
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
        if (chat_.replies.IsWaiting(row)) return Wait();
        return Wait().Writing([&replies = chat_.replies, row](storage::Connection& connection) {
            replies.AddWaitForReplyAppInst(connection, row);
        });
    }

    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason) {
        chat::AwaitedReplies::Remove(connection, key);
    }

private:
    chat::Bundle& chat_;
};

}  // namespace

void AddReceiveInlineKeyboardEvent(engine::Factory& factory, const Services& services) {
    factory.Add<ReceiveInlineKeyboardEvent>("receive-inline-keyboard-event", services.chat);
}

}  // namespace nodes
