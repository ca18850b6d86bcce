#include "chat/messages/awaited_replies.h"

#include <algorithm>

namespace chat {
namespace {

constexpr const char* kSame = "where cred_hash=? and receiver=?";

bool HasSameNode(const WaitForReplyAppInst& one, const WaitForReplyAppInst& other) {
    return one.executionUid == other.executionUid && one.nodeId == other.nodeId && one.index == other.index &&
           one.loopIndex == other.loopIndex;
}

// The node has stopped waiting in the meantime.
class TooLate : public base::Error {
public:
    TooLate() : base::Error(base::codes::kInternal, "the reply is too late") {}
};

}  // namespace

bool AwaitedReplies::IsWaiting(const WaitForReplyAppInst& row) {
    for (storage::Database* database : databases_.All()) {
        const auto stored = database->Read([&](storage::Connection& connection) {
            return connection.Find<WaitForReplyAppInst>(kSame, row.credHash, row.receiver);
        });
        if (!stored) continue;
        if (HasSameNode(*stored, row)) return true;
        const auto run = runs_.Reader().GetExecutionById(stored->project, stored->executionUid);
        if (run && !runs::IsFinal(runs::ToStatus(run->execution.status)))
            base::ThrowInternal("previous reply task is not finished");
        database->Write(
            [&](storage::Connection& connection) { connection.Delete<WaitForReplyAppInst>("where id=?", stored->id); });
    }
    return false;
}

void AwaitedReplies::AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row) {
    // If another node was quicker, `IsWaiting` says so in the next step: a save must not fail.
    if (connection.Count<WaitForReplyAppInst>(kSame, row.credHash, row.receiver) == 0) connection.Insert(row);
    runs_.Signal(connection, {row.project, row.executionUid, row.nodeId, row.index, row.loopIndex});
}

void AwaitedReplies::Remove(storage::Connection& connection, const runs::InstanceKey& waiting) {
    connection.Delete<WaitForReplyAppInst>("where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                                           waiting.executionUid, waiting.nodeId, waiting.index, waiting.loopIndex);
}

bool AwaitedReplies::IsAsked(const ChatMessage& message) {
    return std::ranges::any_of(databases_.All(), [&](storage::Database* database) {
        return database->Read([&](storage::Connection& connection) {
            return connection.Count<WaitForReplyAppInst>(kSame, message.chat.bot.id, ReceiverOf(message)) > 0;
        });
    });
}

bool AwaitedReplies::Deliver(const ChatMessage& message, const std::function<void(storage::Connection&)>& also) {
    const Chat& chat = message.chat;
    const std::string& reply = message.Words();
    if (reply.empty()) return false;  // a picture answers only by what is written beside it
    return Deliver(chat.bot.id, ReceiverOf(message), reply, also) ||
           (chat.isGroup && Deliver(chat.bot.id, chat.id, reply, also));
}

bool AwaitedReplies::Deliver(const std::string& bot_id, const std::string& receiver, const std::string& text,
                             const std::function<void(storage::Connection&)>& also) {
    for (storage::Database* database : databases_.All()) {
        const auto waiting = database->Read([&](storage::Connection& connection) {
            return connection.Find<WaitForReplyAppInst>(kSame, bot_id, receiver);
        });
        if (!waiting) continue;
        const auto remove = [id = waiting->id](storage::Connection& connection) {
            return connection.Delete<WaitForReplyAppInst>("where id=?", id) > 0;
        };
        try {
            const auto verdict =
                runs_.Answer(waiting->token, text, [&](storage::Connection& connection, const runs::InstanceKey&) {
                    if (!remove(connection)) throw TooLate();
                    also(connection);
                });
            if (verdict.answered == runs::Runs::Answered::Yes) return true;
        } catch (const TooLate&) {
            continue;
        }
        // Its run has ended without it.
        database->Write(remove);
    }
    return false;
}

}  // namespace chat
