#include "chat/messages/awaited_replies.h"

#include <algorithm>

namespace chat {
namespace {

constexpr const char* kSame = "where cred_hash=? and receiver=? order by id";

runs::InstanceKey KeyOf(const WaitForReplyAppInst& row) {
    return {row.project, row.executionUid, row.nodeId, row.index, row.loopIndex};
}

bool HasSameNode(const WaitForReplyAppInst& one, const WaitForReplyAppInst& other) {
    return one.executionUid == other.executionUid && one.nodeId == other.nodeId && one.index == other.index &&
           one.loopIndex == other.loopIndex;
}

// Removes a row, and wakes the node whose turn has come. This transaction may have locked other runs, so the signal is
// carried to that node's later.
bool RemoveRow(storage::Connection& connection, const WaitForReplyAppInst& row) {
    if (connection.Delete<WaitForReplyAppInst>("where id=?", row.id) == 0) return false;
    if (const auto next = connection.Find<WaitForReplyAppInst>(kSame, row.credHash, row.receiver)) {
        runs::RunSignal wake = runs::RunSignal::For(KeyOf(*next), runs::RunSignal::kWake);
        connection.Insert(wake);
    }
    return true;
}

// The node has stopped waiting in the meantime.
class TooLate : public base::Error {
public:
    TooLate() : base::Error(base::codes::kInternal, "the reply is too late") {}
};

}  // namespace

std::vector<WaitForReplyAppInst> AwaitedReplies::Waiting(const std::string& bot_id, const std::string& receiver) {
    std::vector<WaitForReplyAppInst> rows;
    for (storage::Database* database : databases_.All())
        std::ranges::move(database->Read([&](storage::Connection& connection) {
            return connection.Select<WaitForReplyAppInst>(kSame, bot_id, receiver);
        }),
                          std::back_inserter(rows));
    std::ranges::stable_sort(rows, {}, &WaitForReplyAppInst::createAt);
    return rows;
}

bool AwaitedReplies::HasEnded(const WaitForReplyAppInst& row) {
    const auto run = runs_.Reader().GetExecutionById(row.project, row.executionUid);
    return !run || runs::IsFinal(runs::ToStatus(run->execution.status));
}

void AwaitedReplies::Remove(const WaitForReplyAppInst& row) {
    databases_.OfProject(row.project).Write([&](storage::Connection& connection) { RemoveRow(connection, row); });
}

AwaitedReplies::Turn AwaitedReplies::TurnOf(const WaitForReplyAppInst& row) {
    Turn turn = Turn::Now;
    for (const WaitForReplyAppInst& each : Waiting(row.credHash, row.receiver)) {
        if (HasSameNode(each, row)) {
            const bool is_queued = turn == Turn::Later;
            if (each.isQueued != is_queued)
                databases_.OfProject(row.project).Write([&](storage::Connection& connection) {
                    connection.Update<WaitForReplyAppInst>("is_queued=? where id=?", is_queued, each.id);
                });
            return turn;
        }
        if (HasEnded(each)) Remove(each);
        else turn = Turn::Later;
    }
    return Turn::NotStored;
}

void AwaitedReplies::AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row) {
    row.isQueued = connection.Find<WaitForReplyAppInst>(kSame, row.credHash, row.receiver).has_value();
    connection.Insert(row);
    runs_.Signal(connection, KeyOf(row));
}

void AwaitedReplies::Remove(storage::Connection& connection, const runs::InstanceKey& waiting) {
    for (const WaitForReplyAppInst& row :
         connection.Select<WaitForReplyAppInst>("where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                                                waiting.executionUid, waiting.nodeId, waiting.index, waiting.loopIndex))
        RemoveRow(connection, row);
}

std::optional<WaitForReplyAppInst> AwaitedReplies::FindAsking(const std::string& bot_id, const std::string& receiver) {
    const std::vector<WaitForReplyAppInst> rows = Waiting(bot_id, receiver);
    const auto asking = std::ranges::find(rows, false, &WaitForReplyAppInst::isQueued);
    return asking == rows.end() ? std::nullopt : std::optional(*asking);
}

bool AwaitedReplies::IsAsked(const ChatMessage& message) {
    const auto asking = FindAsking(message.chat.bot.id, ReceiverOf(message));
    return asking && !HasEnded(*asking);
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
    while (const auto asking = FindAsking(bot_id, receiver)) {
        try {
            const auto verdict =
                runs_.Answer(asking->token, text, [&](storage::Connection& connection, const runs::InstanceKey&) {
                    if (!RemoveRow(connection, *asking)) throw TooLate();
                    also(connection);
                });
            if (verdict.answered == runs::Runs::Answered::Yes) return true;
        } catch (const TooLate&) {
            continue;
        }
        // Its run has ended without it.
        Remove(*asking);
    }
    return false;
}

}  // namespace chat
