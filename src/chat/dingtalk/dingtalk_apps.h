#pragma once

#include <stop_token>
#include <string>

#include "base/files/paths.h"
#include "base/json/json.h"
#include "chat/platforms/access_tokens.h"

namespace http {
class Client;
}

namespace chat {

// Calls DingTalk for apps with a robot. Failures are as `Ask` throws them.
class DingtalkApps {
public:
    // The parameters of an app's credential.
    struct App {
        std::string clientId;
        std::string clientSecret;
        std::string robotCode;

        static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    };

    // `api` and `old_api` are the addresses of DingTalk's two APIs, without a slash at their ends.
    DingtalkApps(http::Client& client, const std::string& api, const std::string& old_api, state::Cache& cache)
        : client_(client), api_(api), old_api_(old_api), tokens_(cache) {}

    // The address of a WebSocket that delivers what people write to the robot. It is good for one connection.
    std::string OpenStream(const App& app, const std::stop_token& stop);

    // Answers a message, at the address that has come with it.
    void Answer(const std::string& session_webhook, const std::string& title, const std::string& markdown,
                const std::stop_token& stop);

    // One of the two.
    struct Receiver {
        std::string person = {};
        std::string group = {};
    };
    // Lets the robot write by itself, or send a file.
    void SendMarkdown(const App& app, const Receiver& to, const std::string& title, const std::string& markdown,
                      const std::stop_token& stop);
    void SendFile(const App& app, const Receiver& to, const base::NamedFile& file);

    // Where a file lies that somebody has sent to the robot.
    std::string FindFile(const App& app, const std::string& download_code);

private:
    json::Object Call(const App& app, std::string_view path, const json::Object& body, bool is_message,
                      const std::stop_token& stop = {});
    json::Object WithToken(const App& app, const std::function<json::Object(const std::string& token)>& call,
                           const std::stop_token& stop = {});
    void Send(const App& app, const Receiver& to, std::string_view kind, const json::Object& message,
              const std::stop_token& stop = {});
    std::string UploadMedia(const App& app, std::string_view kind, const base::NamedFile& file);

    http::Client& client_;
    const std::string api_;
    const std::string old_api_;
    AccessTokens tokens_;
};

BOOST_DESCRIBE_STRUCT(DingtalkApps::App, (), (clientId, clientSecret, robotCode))

}  // namespace chat
