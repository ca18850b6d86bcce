#pragma once

#include <stop_token>
#include <string>

#include "base/json/json.h"
#include "chat/platforms/post.h"

namespace http {
class Client;
}

namespace chat {

// An inner failure; too many calls; too many messages of an app, or of a group's robot.
inline constexpr std::string_view kFeishuBusy[] = {"2200", "99991400", "230020", "9499", "11232"};
inline constexpr Verdict kFeishuVerdict{.code = "code", .reason = "msg", .busy = kFeishuBusy};

// Calls Feishu. Failures are as `Post` throws them.
class Feishu {
public:
    explicit Feishu(http::Client& client) : client_(client) {}

    // Lets the group robot behind this webhook write a text to its group, and mention everybody if `for_all`. Returns
    // the answer. Without a `secret` the request isn't signed.
    json::Object SendText(const std::string& webhook, const std::string& secret, const std::string& text, bool for_all,
                          std::stop_token stop = {});

    // Lets the group robot behind this webhook show a card with a red head to its group.
    void SendToGroup(const std::string& webhook, const std::string& title, const std::string& markdown,
                     std::stop_token stop = {});

private:
    http::Client& client_;
};

}  // namespace chat
