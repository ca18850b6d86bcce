/*
 * Keeps a row for each node that waits for a chat's next message, and turns that message into the
 * node's answer. Rows are added, marked and removed on the caller's connection, so these changes
 * belong to its transaction. Deliver() goes through the databases itself, finds the row by bot and
 * chat and passes the text on with the row's token.
 */
#include "chat/bots/awaited_replies.h"

namespace chat {
namespace {

constexpr const char* kOfInstance = "where execution_uid=? and node_id=? and `index`=? and loop_index=?";

}  // namespace

std::optional<WaitForReplyAppInst> AwaitedReplies::GetWaitForReplyAppInst(const runs::InstanceKey& waiting) {
    return databases_.OfProject(waiting.project).Read([&](storage::Connection& connection) {
        return connection.Find<WaitForReplyAppInst>(kOfInstance, waiting.executionUid, waiting.nodeId, waiting.index,
                                                    waiting.loopIndex);
    });
}

void AwaitedReplies::AddWaitForReplyAppInst(storage::Connection& connection, WaitForReplyAppInst row) {
    // Deliver() looks a row up by these two columns alone, so a second one would leave open which
    // node gets the text.
    if (connection.Count<WaitForReplyAppInst>("where cred_hash=? and receiver=?", row.credHash, row.receiver) > 0)
        base::ThrowInternal("previous reply task is not finished");
    connection.Insert(row);
}

void AwaitedReplies::MarkAsked(storage::Connection& connection, const runs::InstanceKey& waiting) {
    connection.Update<WaitForReplyAppInst>(std::string("is_asked=1 ") + kOfInstance, waiting.executionUid,
                                           waiting.nodeId, waiting.index, waiting.loopIndex);
}

void AwaitedReplies::Remove(storage::Connection& connection, const runs::InstanceKey& waiting) {
    connection.Delete<WaitForReplyAppInst>(kOfInstance, waiting.executionUid, waiting.nodeId, waiting.index,
                                           waiting.loopIndex);
}

bool AwaitedReplies::Deliver(const std::string& bot_id, const std::string& chat, const std::string& text,
                             const std::function<void(storage::Connection&)>& also) {
    // A message names no project, so the databases are asked in turn until a node takes it.
    for (storage::Database* database : databases_.All()) {
        const auto waiting = database->Read([&](storage::Connection& connection) {
            return connection.Find<WaitForReplyAppInst>("where cred_hash=? and receiver=?", bot_id, chat);
        });
        if (!waiting) continue;
        // By id, so that a row which another node has stored for this chat in the meantime stays.
        const auto remove = [id = waiting->id](storage::Connection& connection) {
            connection.Delete<WaitForReplyAppInst>("where id=?", id);
        };
        const auto verdict =
            runs_.Answer(waiting->token, text, [&](storage::Connection& connection, const runs::InstanceKey&) {
                remove(connection);
                also(connection);
            });
        // After any other verdict the row goes and the search continues, as another database may
        // still hold a node that waits.
        if (verdict.answered == runs::Runs::Answered::Yes) return true;
        // Its run has ended without it.
        database->Write(remove);
    }
    return false;
}

}  // namespace chat
