#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database.h"

namespace chat {

struct ChatMessage;

// A message that has started a run, on whatever platform.
struct TelegramMsg {
    std::int64_t id = 0;
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::int64_t updateId = 0;
    std::string msgtype;    // of its command
    std::string msg;        // as the platform has delivered it
    std::int64_t date = 0;  // when it was sent, as the platform counts it
    std::string userId;
    std::string userFirstName;
    std::string chatId;
    std::string botId;
    std::string day;         // when it came, "2025-03-01", by the server's clock
    bool isFirst = false;    // of this person to this bot: figures count people by it
    bool takesMore = false;  // what the person sends now belongs to the same question
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(TelegramMsg, (),
                      (id, executionUid, workflowId, updateId, msgtype, msg, date, userId, userFirstName, chatId, botId,
                       day, isFirst, takesMore, createAt, updateAt))

// A message that needs nothing more when its platform delivers it again.
struct HandledMessage {
    std::int64_t id = 0;
    std::string botId;
    std::string messageId;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(HandledMessage, (), (id, botId, messageId, createAt))

// What people have written to bots. Each row lies in the database of the run that it concerns.
class MessageLog {
public:
    // `key` is a secret of this server.
    MessageLog(storage::Databases& databases, std::string key) : databases_(databases), key_(std::move(key)) {}

    bool WasHandled(const std::string& bot_id, const std::string& message_id);
    // In the transaction that stores what becomes of the message. Throws DuplicateKey when another one has done so.
    static void MarkHandled(storage::Connection& connection, const std::string& bot_id, const std::string& message_id);
    // The same for one that changes nothing else.
    void MarkHandled(const std::string& bot_id, const std::string& message_id);
    // Without a day, it has come today.
    void AddTelegramMsg(storage::Connection& connection, TelegramMsg message) const;
    // Adds a message to the question that has started its run. False when that takes no more.
    bool Join(const std::string& project, const TelegramMsg& message, const std::string& message_id);
    // The messages of one question, the oldest first. None joins it any more after `Close`.
    std::vector<TelegramMsg> QuestionOf(const std::string& project, const std::string& execution_uid);
    void Close(const std::string& project, const std::string& execution_uid);
    bool TakesMore(const std::string& project, const std::string& execution_uid);
    // Finds the first messages among rows of a version that didn't mark them.
    void MarkFirstMessages();

    // The runs of the same workflow that this person's messages of the last hour have started there, the last first:
    // those before this message, if it is stored.
    std::vector<std::string> RunsBefore(const std::string& project, const TelegramMsg& message);
    // The last message there by which this person has started a workflow, in any project.
    std::optional<TelegramMsg> LastOf(const ChatMessage& message);
    // The runs that this person's latest messages there have started and that are still open, in the order of these.
    std::vector<std::string> OpenRunsOf(const std::string& project, const ChatMessage& message);
    // These runs are deleted, and with them what people have written. Figures still count the messages and their
    // senders: whoever has no run left is known by a digest alone, until he writes again.
    void Forget(storage::Connection& connection, std::span<const storage::Bound> uids) const;
    // Does the same for people whose runs a version has deleted that kept their numbers.
    void ForgetLeftPeople(const std::stop_token& stop);
    // Forgets the marks of messages that no platform delivers any more.
    void CleanUp();

private:
    void ForgetPeople(storage::Connection& connection, std::span<const std::string> people) const;
    std::string DigestOf(std::string_view user_id) const;

    storage::Databases& databases_;
    const std::string key_;
};

}  // namespace chat
