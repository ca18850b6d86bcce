#pragma once

#include "chat/bots/platform.h"
#include "chat/feishu/feishu_apps.h"

namespace chat {

class AnswerQueue;
class ChatFiles;

// The bots of Feishu's apps. They talk to single persons, and Feishu tells what these write over a connection that this
// server opens.
class FeishuBots final : public Platform {
public:
    FeishuBots(http::Client& client, const std::string& api, state::Cache& cache, const ChatFiles& files,
               AnswerQueue& answers, const ChatTexts& texts)
        : Platform("feishu", "feishu-bot-trigger", "feishu-app", "Feishu", texts),
          apps_(client, api, cache),
          files_(files),
          answers_(answers) {}

    std::string BotId(const Bot& bot) const override;
    void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) override;

    ChatMessage Read(const Bot& bot, const json::Object& event) const override;
    json::Object WithText(json::Object data, const std::string& text) const override;
    ai::BotAppResponseData Describe(const Bot& bot, const json::Object& event, const std::string& command) override;

    void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                  const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;

private:
    void Receive(const Bot& bot, MessageFlow& flow, json::Object event);
    std::string DescribePost(const Bot& bot, const ChatMessage& message, const json::Object& content,
                             std::vector<std::string>& files);
    // Fetches a file ("image" or "file") of a message into the project's folder, and returns its path.
    std::string Download(const Bot& bot, const std::string& message_id, std::string_view type,
                         const json::Object& content);

    FeishuApps apps_;
    const ChatFiles& files_;
    AnswerQueue& answers_;
};

}  // namespace chat
