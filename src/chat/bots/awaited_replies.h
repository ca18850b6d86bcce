#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "runs/live/runs.h"
#include "storage/database.h"

namespace chat {

// A node that waits for what somebody writes next to a bot. Only one does so for each chat.
struct WaitForReplyAppInst {
    std::int64_t id = 0;
    std::string project;
    std::string executionUid;
    std::string nodeId;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string credHash;  // `Bot::id`
    std::string receiver;  // the chat
    std::string token;     // by which the reply reaches the node
    bool isAsked = false;  // the question has gone out
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WaitForReplyAppInst, (),
                      (id, project, executionUid, nodeId, index, loopIndex, credHash, receiver, token, isAsked,
                       createAt, updateAt))

// Replies for which nodes wait. The node stores its row before it asks, so the reply can't come too early, and finds
// the reply as its `Answer()`.
class AwaitedReplies {
public:
    AwaitedReplies(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    std::optional<WaitForReplyAppInst> GetWaitForReplyAppInst(const runs::InstanceKey& waiting);
    // In the transaction that parks the node. Throws Error when another node still waits for this chat.
    static void AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row);
    static void MarkAsked(storage::Connection& connection, const runs::InstanceKey& waiting);
    static void Remove(storage::Connection& connection, const runs::InstanceKey& waiting);

    // Hands a message to the node that waits for it. What `also` writes is stored with it. False when none waits.
    bool Deliver(const std::string& bot_id, const std::string& chat, const std::string& text,
                 const std::function<void(storage::Connection&)>& also);

private:
    storage::Databases& databases_;
    runs::Runs& runs_;
};

}  // namespace chat
