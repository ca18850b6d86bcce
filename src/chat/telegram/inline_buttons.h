#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "chat/bots/bot.h"
#include "chat/platforms/telegram.h"
#include "storage/database.h"

namespace chat {

class AnswerQueue;
class AwaitedReplies;
class ChatTexts;

// A button below a message of a run, which leads to another node of that run.
struct InlineKeyboardAppInst {
    std::int64_t id = 0;  // comes back with the press, so nobody may guess it
    std::string botId;
    std::string executionUid;
    std::string status = kTodo;
    std::string btnName;
    std::string btnKey;
    std::string btnValue;  // the node to which it leads
    std::string press;     // what Telegram has told of it, until that node takes it
    base::Time createAt;
    base::Time updateAt;

    static constexpr const char* kTodo = "todo";
    static constexpr const char* kDone = "done";
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(InlineKeyboardAppInst, (),
                      (id, botId, executionUid, status, btnName, btnKey, btnValue, press, createAt, updateAt))

// Buttons by which people choose how a run goes on. Only the first press of each counts, and it may come before the
// node waits for it.
class InlineButtons {
public:
    InlineButtons(Telegram client, storage::Databases& databases, AwaitedReplies& replies, AnswerQueue& answers,
                  const ChatTexts& texts)
        : client_(std::move(client)), databases_(databases), replies_(replies), answers_(answers), texts_(texts) {}

    // Returns what the button has to carry.
    std::string AddInlineKeyboardAppInst(const std::string& project, InlineKeyboardAppInst button);

    // False for an update that is no press of such a button. When this returns, the press is stored.
    bool Press(const Bot& bot, const json::Object& update);

    // The oldest press that leads to this node of a run and wasn't taken yet.
    std::optional<InlineKeyboardAppInst> FindPress(const std::string& project, const std::string& execution_uid,
                                                   const std::string& node);
    static void Take(storage::Connection& connection, std::int64_t id);

private:
    void Store(storage::Database& database, InlineKeyboardAppInst& button, json::Object update);

    Telegram client_;
    storage::Databases& databases_;
    AwaitedReplies& replies_;
    AnswerQueue& answers_;
    const ChatTexts& texts_;
};

}  // namespace chat
