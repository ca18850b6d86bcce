#pragma once

#include <stop_token>
#include <string>

#include "base/json/json.h"
#include "chat/platforms/post.h"

namespace http {
class Client;
}

namespace chat {

// Of WeCom, and of WeChat's official accounts. Busy; too many calls, in all, in a minute or at once.
inline constexpr std::string_view kWecomBusy[] = {"-1", "45009", "45011", "45033"};
inline constexpr Verdict kWecomVerdict{.code = "errcode", .reason = "errmsg", .busy = kWecomBusy};

// For answers that come another way than by `Ask`.
inline Refusal WecomRefusal(std::int64_t code, const std::string& reason) {
    const std::string text = std::to_string(code);
    return {200, reason, text, kWecomVerdict.IsBusy(text)};
}

// Calls WeCom. Failures are as `Post` throws them.
class Wecom {
public:
    explicit Wecom(http::Client& client) : client_(client) {}

    // Lets the group robot behind this webhook post a message to its group, in the form that WeCom wants. Returns the
    // answer.
    json::Object PostToGroup(const std::string& webhook, const json::Object& message, std::stop_token stop = {});
    void SendToGroup(const std::string& webhook, const std::string& markdown, std::stop_token stop = {});

private:
    http::Client& client_;
};

}  // namespace chat
