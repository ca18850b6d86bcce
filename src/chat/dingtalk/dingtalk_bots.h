/*
 * Ties DingTalk's robots to the Platform interface. Its methods are handed the Bot, Chat or
 * message they work on, and the class's own fields are only a client for DingTalk's calls and a
 * reference to the store of files, so it has no field for a single bot. The constructor passes the
 * names and texts on to Platform and builds the client from both API addresses and the cache.
 */
#pragma once

#include "chat/bots/platform.h"
#include "chat/dingtalk/dingtalk_apps.h"

namespace chat {

// Forward declarations are enough, as this header uses both types only by reference.
class ChatFiles;
struct RobotMessage;

// The robots of DingTalk's apps. Their messages come over a WebSocket, and each brings the address for its answers.
class DingtalkBots final : public Platform {
public:
    DingtalkBots(http::Client& client, const std::string& api, const std::string& old_api, state::Cache& cache,
                 const ChatFiles& files, const ChatTexts& texts)
        : Platform("dingtalk", "dingtalk-bot-trigger", "dingtalk-app", "DingTalk", texts),
          client_(client, api, old_api, cache),
          files_(files) {}

    std::string BotId(const Bot& bot) const override;
    void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) override;

    ChatMessage Read(const Bot& bot, const json::Object& data) const override;
    json::Object WithText(json::Object data, const std::string& text) const override;
    ai::BotAppResponseData Describe(const Bot& bot, const json::Object& data, const std::string& command) override;
    std::string_view RefusalOf(const ChatMessage& message) const override;

    void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                  const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;
    void Help(const ChatMessage& message, const std::string& title, const std::string& text) override;

private:
    void Handle(const Bot& bot, MessageFlow& flow, const std::string& data);
    using Files = std::vector<std::string>;
    // These add the paths of what they save.
    std::string Save(const Bot& bot, const std::string& download_code, const std::string& name, Files& files);
    std::string DescribeContent(const Bot& bot, const RobotMessage& message, Files& files);
    std::string DescribeRichText(const Bot& bot, const json::Value& content, Files& files);

    DingtalkApps client_;
    // Held by reference, so the ChatFiles given to the constructor must outlive this object.
    const ChatFiles& files_;
};

}  // namespace chat
