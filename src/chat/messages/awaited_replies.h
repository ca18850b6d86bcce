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
// open question: further nodes ask theirs when that has an answer, or is over. Only what he has begun himself is asked
// in front of what others ask him, which stays open meanwhile.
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
    bool isQueued = false;  // another question comes first
    std::string ownRun;     // the run that the person who is asked has begun himself, and that has led here; "": none
    std::string command;    // with which words, as long as he has answered nothing there
    base::Time givenAt;     // when he has written them
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WaitForReplyAppInst, (),
                      (id, project, executionUid, nodeId, index, loopIndex, credHash, receiver, token, isQueued, ownRun,
                       command, givenAt, createAt, updateAt))

// Replies for which nodes wait. A node stores its row before it asks, so that no reply comes too early, and finds the
// reply as its `Answer()`.
class AwaitedReplies {
public:
    AwaitedReplies(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    // Who is asked in answer to a message: its sender, also where others write.
    static std::string ReceiverOf(const ChatMessage& message) {
        return message.chat.isGroup ? ConversationOf(message) : message.chat.id;
    }

    // Why a run was stopped whose question somebody has turned away from. Nobody is told of it.
    static constexpr std::string_view kTurnedAway = "the run was stopped: the person whom it asked has begun anew";

    // Whether the node of this row may ask. Once its turn comes, it runs again. Whoever has read a question and gives a
    // command that asks him something else, or the same one again, has turned away: that run is stopped.
    enum class Turn : std::uint8_t { NotStored, Later, Now };
    Turn TurnOf(const WaitForReplyAppInst& row);
    // Within the save with which the node begins to wait. The node runs again once that is durable.
    void AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row);
    // The run that has led to this node is stopped, since the same command was given again.
    static void Withdraw(storage::Connection& connection, const WaitForReplyAppInst& row);
    // Nobody waits any more: the node has its reply, has failed or was cancelled.
    static void Remove(storage::Connection& connection, const runs::InstanceKey& waiting);

    // Whether a node waits for what the sender of this message writes.
    bool IsAsked(const ChatMessage& message);
    // Hands a message to the node that waits for it: for its sender, else for whatever is written in the chat. What
    // `also` writes is stored with it. False when none waits.
    bool Deliver(const ChatMessage& message, const std::function<void(storage::Connection&)>& also);
    bool Deliver(const std::string& bot_id, const std::string& receiver, const std::string& text,
                 const std::function<void(storage::Connection&)>& also);

    // The nodes of a run that wait for somebody's reply look at what else has come.
    void Wake(storage::Connection& connection, const std::string& run);

private:
    // Those that wait for the same, in the order in which they ask.
    std::vector<WaitForReplyAppInst> Waiting(const std::string& bot_id, const std::string& receiver);
    std::optional<WaitForReplyAppInst> FindAsking(const std::string& bot_id, const std::string& receiver);
    void Remove(const WaitForReplyAppInst& row);
    void Dismiss(const WaitForReplyAppInst& row);
    bool HasEnded(const WaitForReplyAppInst& row);

    storage::Databases& databases_;
    runs::Runs& runs_;
};

}  // namespace chat
