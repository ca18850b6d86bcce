#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "chat/bots/bot.h"
#include "runs/runs.h"
#include "storage/database.h"

namespace chat {

// A node that waits for what somebody writes next to a bot. For each chat, and for each person in a group, there is one
// open question: further nodes ask theirs when that has an answer, or is over.
struct WaitForReplyAppInst {
    std::int64_t id = 0;
    std::string project;
    std::string executionUid;
    std::string nodeId;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string credHash;   // `Bot::id`, or the run whose buttons lead to the node
    std::string receiver;   // the chat (AwaitedReplies::ReceiverOf), or the node
    std::string token;      // by which the reply reaches the node
    bool isQueued = false;  // an earlier question is open
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WaitForReplyAppInst, (),
                      (id, project, executionUid, nodeId, index, loopIndex, credHash, receiver, token, isQueued,
                       createAt, updateAt))

// Replies for which nodes wait. A node stores its row before it asks, so that no reply comes too early, and finds the
// reply as its `Answer()`.
class AwaitedReplies {
public:
    AwaitedReplies(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    // Who is asked in answer to a message: its sender, also where others write.
    static std::string ReceiverOf(const ChatMessage& message) {
        return message.chat.isGroup ? ConversationOf(message) : message.chat.id;
    }

    // Whether the node of this row may ask. Once its turn comes, it runs again.
    enum class Turn : std::uint8_t { NotStored, Later, Now };
    Turn TurnOf(const WaitForReplyAppInst& row);
    // Within the save with which the node begins to wait. The node runs again once that is durable.
    void AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row);
    // Nobody waits any more: the node has its reply, has failed or was cancelled.
    static void Remove(storage::Connection& connection, const runs::InstanceKey& waiting);

    // Whether a node waits for what the sender of this message writes.
    bool IsAsked(const ChatMessage& message);
    // Hands a message to the node that waits for it: for its sender, else for whatever is written in the chat. What
    // `also` writes is stored with it. False when none waits.
    bool Deliver(const ChatMessage& message, const std::function<void(storage::Connection&)>& also);
    bool Deliver(const std::string& bot_id, const std::string& receiver, const std::string& text,
                 const std::function<void(storage::Connection&)>& also);

private:
    // Those that wait for the same, the oldest first.
    std::vector<WaitForReplyAppInst> Waiting(const std::string& bot_id, const std::string& receiver);
    std::optional<WaitForReplyAppInst> FindAsking(const std::string& bot_id, const std::string& receiver);
    void Remove(const WaitForReplyAppInst& row);
    bool HasEnded(const WaitForReplyAppInst& row);

    storage::Databases& databases_;
    runs::Runs& runs_;
};

}  // namespace chat
