#pragma once

#include <stop_token>
#include <string>

#include "base/json/json.h"

namespace http {
class Client;
}

namespace chat {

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
