#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "chat/bots/bot.h"
#include "chat/platforms/telegram.h"

namespace config {
struct CmdFlag;
}
namespace state {
class Locks;
}

namespace chat {

class BotCommands;
class Bots;
class ChatTexts;
class Platform;

// What Telegram itself keeps of a bot: the menu of its commands, and where it delivers messages. Each call brings that
// in line with the rows that are stored by then, so the last change wins, whatever their order. The bot's credential
// may be gone. Failures are thrown.
class TelegramRegistration {
public:
    TelegramRegistration(Telegram client, Bots& bots, BotCommands& commands, state::Locks& locks,
                         const config::CmdFlag& settings, const ChatTexts& texts)
        : client_(std::move(client)),
          bots_(bots),
          commands_(commands),
          locks_(locks),
          settings_(settings),
          texts_(texts) {}

    void RegisterTelegramCommands(const Platform& platform, const Bot& bot);
    // Tries again with the menus that Telegram was too busy to take.
    void UpdateOldMenus(const Platform& platform);
    // Has messages delivered to this server if a credential of the bot wants that, else not.
    void RegisterTelegramWebhook(const Platform& platform, const Bot& bot);

    // Telegram says this word with each delivery.
    std::string WebhookSecret(const std::string& bot_token) const;

private:
    json::Array GetTelegramSystemCommands() const;
    json::Array MenuOf(const Platform& platform, const Bot& bot);
    void SendMenu(const Platform& platform, const Bot& bot);
    void KeepOld(const Bot& bot);

    Telegram client_;
    Bots& bots_;
    BotCommands& commands_;
    state::Locks& locks_;
    const config::CmdFlag& settings_;
    const ChatTexts& texts_;
    std::mutex mutex_;                // guards the members below
    std::set<std::string> waiting_;   // bots whose rows somebody will read in a moment
    std::map<std::string, Bot> old_;  // those whose menu has changed since Telegram took it
};

std::string TokenOf(const Bot& bot);
// Whether Telegram calls this server for the bot.
bool IsCalledBack(const Bot& bot);
// Of a bot's credentials, which several projects may have, the one whose settings count. Null when there is none.
const Bot* FindServing(const std::vector<Bot>& credentials);
// What this server wants to know of. Telegram keeps to the last such list, which may be another program's.
json::Array UpdateKinds();

}  // namespace chat
