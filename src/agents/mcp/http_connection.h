#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "agents/mcp/mcp_client.h"
#include "http/client/client.h"

namespace agents {

// Reaches a server over HTTP. Each object is a session of its own, which the server ends when it likes.
class HttpMcpConnection final : public McpConnection {
public:
    struct Server {
        std::string url;
        std::string token;                                            // "": none is sent
        std::function<void(const std::string& url)> onRedirect = {};  // see http::Outgoing
    };
    // The limit is that of each request. All together may take three times as long: as the handshake and one question.
    HttpMcpConnection(http::Client& client, Server server, std::chrono::milliseconds limit, std::stop_token stop)
        : client_(client), server_(std::move(server)), limit_(limit), stop_(std::move(stop)) {}

    McpAnswer Ask(std::string_view method, json::Object params) override;
    void Notify(std::string_view method) override;

private:
    http::Outgoing Post(const json::Object& message) const;

    http::Client& client_;
    const Server server_;
    const std::chrono::milliseconds limit_;
    const std::chrono::steady_clock::time_point deadline_ = std::chrono::steady_clock::now() + 3 * limit_;
    const std::stop_token stop_;
    std::string session_;
    std::int64_t last_id_ = 0;
};

}  // namespace agents
