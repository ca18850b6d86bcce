#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/bot.h"
#include "chat/commands/command_match.h"
#include "storage/database.h"

namespace ai {
class ChatHistory;
}
namespace runs {
class Runs;
}
namespace state {
class Locks;
}
namespace workflows {
class Workflows;
}

namespace chat {

class AgentTurns;
class AnswerQueue;
class AskedAgents;
class AwaitedReplies;
class BotCommands;
class BuiltInAnswers;
class ChatTexts;
class MessageLog;
class Platform;

// The one way from what somebody writes to a bot, on whatever platform, to what becomes of it: the reply for which a
// node waits, the answer to a command that every bot knows, or the start of a workflow.
class MessageFlow {
public:
    struct Services {
        storage::Databases& databases;
        state::Locks& locks;
        runs::Runs& runs;
        workflows::Workflows& workflows;
        AskedAgents& agents;
        AgentTurns& turns;
        ai::ChatHistory& history;
        BotCommands& commands;
        MessageLog& log;
        AwaitedReplies& replies;
        BuiltInAnswers& builtIns;
        AnswerQueue& answers;
        const ChatTexts& texts;
    };
    explicit MessageFlow(const Services& services) : services_(services) {}

    // When this returns, it is stored what becomes of the message, so the platform may forget it; a message that comes
    // again changes nothing. Throws Error while the database is away: the platform must deliver it again. Messages of
    // one chat take turns. Answers follow later, on other threads.
    void Receive(Platform& platform, const Bot& bot, const ChatMessage& message);

private:
    struct Turn;

    void Handle(const Turn& turn);
    bool Reply(const Turn& turn);
    void SayUnknown(const Turn& turn);
    std::optional<ChatMessage> PictureBefore(const Platform& platform, const ChatMessage& message) const;
    ChatMessage WithAlbumsCaption(const Platform& platform, ChatMessage message) const;
    void AnswerBuiltIn(const Turn& turn, const Wish& wish, const std::vector<ChatBot>& commands);
    void Start(const Turn& turn, const ChatBot& command);
    const ChatBot* FindAsking(const Turn& turn, const std::vector<ChatBot>& commands) const;
    const ChatBot* FindBusy(const Turn& turn, const std::vector<ChatBot>& commands) const;
    // Answers by a text, with which the message is dealt with.
    void Notify(const Turn& turn, std::string_view key);
    void Say(const Turn& turn, std::string_view key);
    // Also for the rest of its album.
    static void MarkHandled(storage::Connection& connection, const Turn& turn);
    void MarkHandled(const Turn& turn);

    const Services services_;
};

}  // namespace chat
