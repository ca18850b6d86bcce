#pragma once

#include <stop_token>
#include <string>

namespace http {
class Client;
}

namespace chat {

// Calls Telegram's Bot API. Failures are as `Post` throws them.
class Telegram {
public:
    // `api` is the API's address, without a slash at its end.
    Telegram(http::Client& client, const std::string& api) : client_(client), api_(api) {}

    // Lets a bot write to a chat. Text that is no valid Markdown arrives as it stands.
    void SendMarkdown(const std::string& bot_token, const std::string& chat_id, const std::string& text,
                      std::stop_token stop = {});

private:
    http::Client& client_;
    const std::string api_;
};

}  // namespace chat
