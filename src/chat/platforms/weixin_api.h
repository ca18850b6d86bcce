#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "base/json/json.h"
#include "chat/platforms/access_tokens.h"

namespace http {
class Client;
struct Outgoing;
}  // namespace http

namespace chat {

// Who calls WeCom or WeChat: an app of a company with the company's id, or an official account.
struct WeixinApp {
    std::string id;
    std::string secret;
};

// Calls the API of WeCom, or that of WeChat's official accounts, which differ only in how an app gets its access token.
// Failures are as `Ask` throws them.
class WeixinApi {
public:
    enum class Service { WeCom, OfficialAccounts };

    // `address` has no slash at its end.
    WeixinApi(http::Client& client, const std::string& address, Service service, state::Cache& cache)
        : client_(client), address_(address), service_(service), tokens_(cache) {}

    // Posts JSON and returns the answer, also one that says why it wasn't done; `Require` tells.
    json::Object Post(const WeixinApp& app, std::string_view path, const json::Object& body, std::stop_token stop = {},
                      std::chrono::milliseconds timeout = std::chrono::seconds(10));
    // Returns the answer, or throws Refusal.
    static json::Object Require(json::Object answer);
    json::Object Call(const WeixinApp& app, std::string_view path, const json::Object& body, std::stop_token stop = {},
                      std::chrono::milliseconds timeout = std::chrono::seconds(10)) {
        return Require(Post(app, path, body, std::move(stop), timeout));
    }

    // Media that the platform keeps for three days. The kind is "image", "file" or "video".
    std::string UploadTmpFile(const WeixinApp& app, std::string_view kind, std::string_view name,
                              std::string_view content, std::stop_token stop = {},
                              std::chrono::milliseconds timeout = std::chrono::minutes(10));
    std::string UploadTmpFile(const WeixinApp& app, std::string_view kind, std::string_view name,
                              const base::Folder::PlainFile& content, std::stop_token stop = {},
                              std::chrono::milliseconds timeout = std::chrono::minutes(10));
    struct Media {
        std::string name;
        std::string content;
    };
    Media GetTmpFile(const WeixinApp& app, const std::string& media_id, std::stop_token stop = {});

private:
    json::Object Send(const WeixinApp& app, std::string_view path, http::Outgoing request, bool is_message = false);
    std::string AddressOf(std::string_view path, const std::string& token) const;
    AccessTokens::Token GetAccessToken(const WeixinApp& app, const std::stop_token& stop);

    http::Client& client_;
    const std::string address_;
    const Service service_;
    AccessTokens tokens_;
};

}  // namespace chat
