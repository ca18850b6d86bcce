#pragma once

#include "chat/bots/platform.h"
#include "chat/platforms/telegram.h"
#include "storage/database.h"

namespace accounts {
class Users;
}

namespace chat {

class ChatFiles;
class InlineButtons;

// Telegram's bots. Each is asked for its updates by long polling, unless Telegram calls this server.
class TelegramBots final : public Platform {
public:
    TelegramBots(Telegram client, storage::Databases& databases, accounts::Users& users, const ChatFiles& files,
                 InlineButtons& buttons, const ChatTexts& texts)
        : Platform("telegram", "telegram-bot-trigger", "telegram", "Telegram", texts),
          client_(std::move(client)),
          databases_(databases),
          users_(users),
          files_(files),
          buttons_(buttons) {}

    std::string BotId(const accounts::TypedCredential& credential) const override;
    bool IsListenedTo(const Bot& bot) const override;
    void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) override;

    ChatMessage Read(const Bot& bot, const json::Object& update) const override;
    ai::BotAppResponseData Describe(const Bot& bot, const json::Object& update) override;
    bool Permits(const std::vector<std::string>& users, const std::string& sender) const override;

    void Say(const Chat& chat, const std::string& title, const std::string& markdown) override;
    void SendFile(const Chat& chat, const std::filesystem::path& file) override;
    void Help(const ChatMessage& message, const std::string& title, const std::string& text) override;
    std::string Escape(std::string_view text) const override;

private:
    Telegram client_;
    storage::Databases& databases_;
    accounts::Users& users_;
    const ChatFiles& files_;
    InlineButtons& buttons_;
};

}  // namespace chat
