#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "base/json/json.h"
#include "chat/platforms/access_tokens.h"
#include "http/client/client.h"
#include "http/client/form.h"

namespace chat {

// Calls Feishu in the name of apps, whose bots talk to people. Failures are as `Ask` throws them.
class FeishuApps {
public:
    // The parameters of an app's credential.
    struct App {
        std::string appId;
        std::string appSecret;

        static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    };

    // `api` is the API's address, without a slash at its end.
    FeishuApps(http::Client& client, const std::string& api, state::Cache& cache)
        : client_(client), api_(api), tokens_(cache) {}

    // These write to the person with this open id.
    void SendMarkdown(const App& app, const std::string& open_id, std::string_view markdown,
                      const std::stop_token& stop);
    // A picture arrives as one. Throws Error for a file that Feishu doesn't take.
    void SendFile(const App& app, const std::string& open_id, const base::NamedFile& file);

    // Answers a message, once however often this is called.
    void Reply(const App& app, const std::string& message_id, std::string_view text);

    // Hands `fetch` the request for a picture ("image") or another file ("file") of a message. If it throws Refusal,
    // it may get another request, with a new access token.
    void FetchResource(const App& app, const std::string& message_id, const std::string& key, std::string_view kind,
                       const std::function<void(http::Outgoing)>& fetch);

    // Where an app's events are to be had.
    struct EventServer {
        std::string url;  // holds a secret
        std::chrono::seconds pingInterval{0};
    };
    EventServer FindEventServer(const App& app, std::stop_token stop);

private:
    AccessTokens::Token GetFeishuTenantAccessToken(const App& app, const std::stop_token& stop);
    json::Object Call(const App& app, http::Outgoing request, bool is_message = false);
    void Send(const App& app, const std::string& open_id, std::string_view kind, const json::Object& content,
              const std::stop_token& stop = {});
    // Returns the content of the message that shows the file.
    json::Object Upload(const App& app, const std::string& type, http::Form form);

    http::Client& client_;
    const std::string api_;
    AccessTokens tokens_;
};

BOOST_DESCRIBE_STRUCT(FeishuApps::App, (), (appId, appSecret))

}  // namespace chat
