#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "base/json/json.h"
#include "http/client/client.h"

namespace chat {

// For texts in Telegram's HTML.
std::string EscapeHtml(std::string_view text);

// The parameters of a bot's credential.
struct TelegramToken {
    std::string accessToken;
    std::string receiveMessage;  // "callback": Telegram calls this server; else it is polled

    std::string BotId() const;  // by which rows name the bot

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(TelegramToken, (), (accessToken, receiveMessage))

// Calls Telegram's Bot API. Failures are as `Ask` throws them.
class Telegram {
public:
    // `api` is the API's address, without a slash at its end.
    Telegram(http::Client& client, const std::string& api) : client_(client), api_(api) {}

    // Calls a method and returns its "result".
    json::Value Call(const std::string& bot_token, std::string_view method, const json::Object& parameters,
                     std::stop_token stop = {}, std::chrono::seconds timeout = std::chrono::seconds(30));

    // Calls a method with a text whose markup may be wrong; then the text arrives as it stands, or `plain` in its
    // place.
    json::Value CallWithMarkup(const std::string& bot_token, std::string_view method, json::Object parameters,
                               std::stop_token stop = {}, std::string_view plain = {});

    // Lets a bot write to a chat, in answer to a message of it if `reply_to` names one.
    void SendMarkdown(const std::string& bot_token, const std::string& chat_id, const std::string& text,
                      std::stop_token stop = {}, const std::string& reply_to = {});

    // Whether Telegram takes this text as one message, or below a file. It counts characters, and large ones such as
    // smileys twice.
    static constexpr std::ptrdiff_t kMaxCaption = 1024;
    static bool Fits(std::string_view text, std::ptrdiff_t max = 4096);

    // Parameters that make a message the answer to this one; in a group, it also appears in the same topic. None for
    // "".
    static json::Object ReplyTo(const std::string& message);

    // What a bot may send, in bytes.
    static constexpr std::uintmax_t kMaxFile = 50 << 20;

    // Sends a file by the method for its kind, such as "sendPhoto". `more` are further parameters of the method. What
    // Telegram doesn't take as a picture arrives as a file.
    struct Content {
        std::string name;
        std::string bytes;
    };
    void SendAs(std::string_view method, const std::string& bot_token, const std::string& chat_id, const Content& file,
                const json::Object& more = {}, std::stop_token stop = {});
    // Sends a file in the way that fits its name: a picture as a picture.
    void SendFile(const std::string& bot_token, const std::string& chat_id, const base::NamedFile& file,
                  const json::Object& more = {}, std::stop_token stop = {});

    // The request for a file that somebody has sent, and its name at Telegram. Bots get none of more than 20 MB.
    struct SentFile {
        http::Outgoing request;
        std::string name;
    };
    SentFile FindFile(const std::string& bot_token, const std::string& file_id, std::stop_token stop = {});

private:
    http::Client& client_;
    const std::string api_;
};

}  // namespace chat
