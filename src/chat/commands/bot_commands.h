/*
 * Declares the keeper of chat commands, which listens to two kinds of change: of workflows and of
 * credentials. For both, Write works on the connection it is given, and Follow passes the news on
 * to the chat platforms. Workflows have a Check besides, which refuses a bad command without
 * touching its row.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "accounts/credentials/credentials.h"
#include "chat/commands/chat_bot.h"
#include "workflows/binding.h"

namespace config {
class Catalogues;
}

namespace state {
class Broadcast;
}

namespace chat {

// Says that the credential of a bot has changed.
inline constexpr const char* kBotsChannel = "bot_change";

class AnswerQueue;
class Bots;
class Platform;
struct Bot;

// The commands that workflows offer in chats: one row for each workflow that starts with a message to a bot.
class BotCommands final : public workflows::Binding, public accounts::CredentialBinding {
public:
    // Keeps only references, so everything passed here must outlive this object.
    BotCommands(storage::Databases& databases, state::Broadcast& broadcast, Bots& bots, AnswerQueue& answers,
                const config::Catalogues& texts)
        : databases_(databases), broadcast_(broadcast), bots_(bots), answers_(answers), texts_(texts) {}

    // The oldest first, also those that are switched off.
    std::vector<ChatBot> OfBot(std::string_view platform, const std::string& bot_id);

    // Throws if the command is unfit; returns silently for workflows that offer none.
    void Check(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void Follow(const workflows::Change& change) override;

    std::vector<std::string> BotsOf(storage::Connection& connection, const accounts::Credential& credential) override;
    // The former credential is not looked at: the rows themselves still show the old bot.
    void Write(storage::Connection& connection, const accounts::Credential* before,
               const accounts::Credential* after) override;
    void Follow(const accounts::Credential* before, const accounts::Credential* after) override;

private:
    // Builds a row from the workflow's start node without storing it; its id stays unset.
    ChatBot Read(const Platform& platform, const workflows::Change& change) const;
    void TellOfCommands(Platform& platform, Bot bot);
    // Throws if the command would wait in vain or make another one do so.
    void RefuseHidden(storage::Connection& connection, const ChatBot& command, const ChatBot& old,
                      std::string_view language) const;
    void RefuseJoined(storage::Connection& connection, const Platform& platform, const Bot& bot,
                      const accounts::Credential& credential) const;

    // Used by OfBot alone; the other methods stay on the connection of their caller, so that they
    // see its unsaved changes.
    storage::Databases& databases_;
    state::Broadcast& broadcast_;
    Bots& bots_;
    AnswerQueue& answers_;
    const config::Catalogues& texts_;
};

}  // namespace chat
