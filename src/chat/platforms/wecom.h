#pragma once

#include <stop_token>
#include <string>

namespace http {
class Client;
}

namespace chat {

// Calls WeCom. Failures are as `Post` throws them.
class Wecom {
public:
    explicit Wecom(http::Client& client) : client_(client) {}

    // Lets the group robot behind this webhook write to its group.
    void SendToGroup(const std::string& webhook, const std::string& markdown, std::stop_token stop = {});

private:
    http::Client& client_;
};

}  // namespace chat
