#pragma once

#include <chrono>

#include "base/cache/ttl_cache.h"
#include "chat/bots/platform.h"
#include "chat/platforms/telegram.h"
#include "storage/database.h"

namespace accounts {
class Projects;
class Users;
}  // namespace accounts

namespace chat {

class AnswerQueue;
class ApprovalButtons;
class BotProblems;
class Bots;
class ChatFiles;
class InlineButtons;
struct TelegramPosition;
class TelegramRegistration;

// Telegram's bots. Each is asked for its updates by long polling, unless Telegram calls this server.
class TelegramBots final : public Platform {
public:
    struct Services {
        Telegram client;
        storage::Databases& databases;
        accounts::Users& users;
        accounts::Projects& projects;
        Bots& bots;
        BotProblems& problems;
        MessageFlow& flow;
        AnswerQueue& answers;
        const ChatFiles& files;
        TelegramRegistration& registration;
        ApprovalButtons& approvals;
        InlineButtons& buttons;
    };
    TelegramBots(Services services, const ChatTexts& texts)
        : Platform("telegram", "telegram-bot-trigger", "telegram", "Telegram", texts), services_(std::move(services)) {}

    // Takes an update that Telegram has delivered to the webhook of the bot with this token, with the secret word that
    // it said. When this returns, it is stored what becomes of it. Throws Error (permissionDenied) for a stranger.
    void ReceiveCallback(const std::string& token, std::string_view secret, const json::Object& update);

    std::string BotId(const Bot& bot) const override;
    bool IsListenedTo(const Bot& bot) const override;
    void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) override;

    ChatMessage Read(const Bot& bot, const json::Object& update) const override;
    json::Object WithText(json::Object data, const std::string& text) const override;
    json::Object WithCaption(json::Object data, const std::string& caption) const override;
    ai::BotAppResponseData Describe(const Bot& bot, const json::Object& update, const std::string& command) override;
    bool Permits(const std::string& project, const std::vector<std::string>& users,
                 const std::string& sender) const override;
    bool IsMember(const std::string& project, const std::string& sender) const override;

    std::vector<std::string> PiecesOf(const std::string& markdown) const override;
    void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                  const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;
    void Help(const ChatMessage& message, const std::string& title, const std::string& text) override;
    std::string Escape(std::string_view text) const override { return EscapeHtml(text); }

    void IdChanged(const Bot& before, const Bot& after) override;
    void BotChanged(const Bot* before, const Bot* after) override;
    void CommandsChanged(const Bot& bot) override;
    // Telegram may have been too busy for a change of a bot's commands.
    void UpdateOldMenus();

private:
    enum class How { Polled, CalledBack };

    void Store(const TelegramPosition& position);
    bool HasWebhook(const Bot& bot);
    json::Value Poll(const Bot& bot, std::int64_t offset, std::chrono::seconds patience, const std::stop_token& stop);
    void Receive(const Bot& bot, const json::Object& update, How how);
    bool IsForOtherBot(const ChatMessage& message);
    void Press(const Bot& bot, const json::Object& update);

    Services services_;
    base::TtlCache names_{10'000, std::chrono::hours(1)};  // of the bots at Telegram, by their ids
};

}  // namespace chat
