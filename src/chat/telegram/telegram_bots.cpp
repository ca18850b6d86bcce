#include "chat/telegram/telegram_bots.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "accounts/users.h"
#include "base/crypto.h"
#include "base/log/log.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/bots/message_flow.h"
#include "chat/telegram/inline_buttons.h"
#include "chat/telegram/telegram_position.h"
#include "chat/telegram/update.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kPollingTime = 10s;
// Of a bot that is asked for the first time, only what comes from now on counts.
constexpr std::int64_t kNewest = std::numeric_limits<std::int64_t>::max();

const json::Object& MessageOf(const json::Object& update) {
    const json::Object* const message = ObjectIn(update, "message");
    if (!message || !ObjectIn(*message, "chat")) base::ThrowInvalid("this Telegram update has no message");
    return *message;
}

}  // namespace

std::string TelegramBots::BotId(const accounts::TypedCredential& credential) const {
    return base::MD5(std::get<accounts::TelegramToken>(credential).accessToken);
}

bool TelegramBots::IsListenedTo(const Bot& bot) const {
    return bot.As<accounts::TelegramToken>().receiveMessage != "callback";
}

void TelegramBots::Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) {
    const std::string& token = bot.As<accounts::TelegramToken>().accessToken;
    TelegramPosition position = databases_.Main()
                                    .Read([&](storage::Connection& connection) {
                                        return connection.Find<TelegramPosition>("where bot_id=?", bot.id);
                                    })
                                    .value_or(TelegramPosition{.botId = bot.id});
    while (!stop.stop_requested()) {
        const std::int64_t offset = position.updateId > 0 ? position.updateId + 1 : kNewest;
        const json::Value updates =
            client_.Call(token, "getUpdates", {{"offset", offset}, {"limit", 100}, {"timeout", kPollingTime.count()}},
                         stop, kPollingTime + 30s);
        if (!updates.is_array() || updates.get_array().empty()) continue;
        for (const json::Value& update : updates.get_array()) {
            if (!update.is_object()) continue;
            if (ObjectIn(update.get_object(), "message")) flow.Receive(*this, bot, Read(bot, update.get_object()));
            else buttons_.Press(bot, update.get_object());
            position.updateId = std::max(position.updateId, NumberIn(&update.get_object(), "update_id"));
        }
        databases_.Main().Write([&](storage::Connection& connection) {
            if (connection.Update<TelegramPosition>("update_id=? where bot_id=?", position.updateId, bot.id) > 0)
                return;
            TelegramPosition row = position;
            connection.Insert(row);
        });
    }
}

ChatMessage TelegramBots::Read(const Bot& bot, const json::Object& update) const {
    const json::Object& message = MessageOf(update);
    const json::Object* const from = ObjectIn(message, "from");
    const std::int64_t chat = NumberIn(ObjectIn(message, "chat"), "id");
    const std::int64_t number = NumberIn(&update, "update_id");
    const std::int64_t date = NumberIn(&message, "date");
    return {.id = std::to_string(number),
            // In a group, people see by the reply who is meant.
            .chat = {bot, std::to_string(chat), chat < 0 ? std::to_string(NumberIn(&message, "message_id")) : ""},
            .sender = std::to_string(NumberIn(from, "id")),
            .senderName = TextIn(from, "username"),
            .text = TextIn(&message, "text"),
            .sentAt = base::Time(std::chrono::seconds(date)),
            .date = date,
            .updateId = number,
            .data = json::Text(update)};
}

ai::BotAppResponseData TelegramBots::Describe(const Bot& bot, const json::Object& update) {
    const json::Object& message = MessageOf(update);
    const json::Object* const from = ObjectIn(message, "from");
    ai::BotAppResponseData output{.command = TextIn(&message, "text"),
                                  .message = {.type = "text"},
                                  .from = {std::to_string(NumberIn(from, "id")), TextIn(from, "username"), "private"},
                                  .origin = json::Text(update)};
    const std::string& token = bot.As<accounts::TelegramToken>().accessToken;
    const auto save = [&](const std::string& id, const std::string& name) {
        Telegram::SentFile file = client_.FindFile(token, id);
        return files_.Download(bot.project, key, name.empty() ? file.name : name, std::move(file.request));
    };
    const json::Value* const photos = message.if_contains("photo");
    if (!output.command.empty()) {
    } else if (photos && photos->is_array() && !photos->get_array().empty()) {
        // The largest size comes last.
        const std::string path = save(TextIn(photos->get_array().back().if_object(), "file_id"), "");
        output.command = texts_("notice_user_uploaded_image", {"", path}) + TextIn(&message, "caption");
    } else {
        for (const std::string kind : {"document", "video", "audio"})
            if (const json::Object* const sent = ObjectIn(message, kind)) {
                const std::string name = TextIn(sent, "file_name");
                const std::string path = save(TextIn(sent, "file_id"), name);
                output.command = texts_("notice_user_uploaded_" + (kind == "document" ? "file" : kind), {name, path});
                break;
            }
    }
    output.message.text = output.command;
    return output;
}

bool TelegramBots::Permits(const std::vector<std::string>& users, const std::string& sender) const {
    if (users.empty()) return true;
    const auto ids = users_.GetTelegramIdsByNames(users);
    return sender != "0" && std::ranges::find(ids, sender) != ids.end();
}

void TelegramBots::Say(const Chat& chat, const std::string&, const std::string& markdown) {
    client_.SendMarkdown(chat.bot.As<accounts::TelegramToken>().accessToken, chat.id, markdown, {}, chat.replyTo);
}

void TelegramBots::SendFile(const Chat& chat, const std::filesystem::path& file) {
    client_.SendFile(chat.bot.As<accounts::TelegramToken>().accessToken, chat.id, file,
                     {{"caption", file.filename().native()}});
}

// Whoever asks in a group gets the answer in private.
void TelegramBots::Help(const ChatMessage& message, const std::string&, const std::string& text) {
    for (const std::string& piece : Split(text))
        client_.Call(
            message.chat.bot.As<accounts::TelegramToken>().accessToken, "sendMessage",
            {{"chat_id", message.sender}, {"text", piece}, {"parse_mode", "HTML"}, {"disable_web_page_preview", true}});
}

std::string TelegramBots::Escape(std::string_view text) const {
    std::string escaped;
    for (const char c : text) {
        if (c == '<') escaped += "&lt;";
        else if (c == '>') escaped += "&gt;";
        else if (c == '&') escaped += "&amp;";
        else escaped += c;
    }
    return escaped;
}

}  // namespace chat
