#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "chat/platforms/post.h"

namespace http {
class Client;
}

namespace chat {

// Of the old API, which has one code for many failures and a second one that tells them apart, and of groups' robots.
// Busy; too many calls; too many messages of a group's robot.
inline constexpr std::string_view kOldDingtalkBusy[] = {"-1", "88/90018", "130101"};
inline constexpr Verdict kOldDingtalkVerdict{
    .code = "errcode", .reason = "errmsg", .detail = "sub_code", .busy = kOldDingtalkBusy};

// Calls DingTalk. Failures are as `Post` throws them.
class Dingtalk {
public:
    explicit Dingtalk(http::Client& client) : client_(client) {}

    // Lets the group robot behind this webhook post a message to its group, in the form that DingTalk wants. Returns
    // the answer. Without a `secret` the request isn't signed.
    json::Object PostToGroup(const std::string& webhook, const std::string& secret, const json::Object& message,
                             std::stop_token stop = {});
    void SendToGroup(const std::string& webhook, const std::string& secret, const std::string& title,
                     const std::string& markdown, std::stop_token stop = {});

    // The signature of a group robot's request at this time, in milliseconds since 1970, ready for the URL.
    static std::string Sign(std::int64_t timestamp, std::string_view secret);

private:
    http::Client& client_;
};

}  // namespace chat
