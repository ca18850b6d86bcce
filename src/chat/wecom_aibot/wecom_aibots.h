#pragma once

#include <chrono>

#include "chat/bots/platform.h"
#include "chat/wecom_aibot/aibot_connections.h"

namespace chat {

class AnswerQueue;
class BotCommands;

// WeCom's AI bots. Each has one connection, over which it also answers.
class WecomAiBots final : public Platform {
public:
    WecomAiBots(std::string url, AiBotConnections& connections, BotCommands& commands, AnswerQueue& answers,
                const ChatTexts& texts)
        : Platform("wecom-aibot", "wecom-aibot-trigger", "wecom-aibot", "WeCom", texts),
          url_(std::move(url)),
          connections_(connections),
          commands_(commands),
          answers_(answers) {}

    std::string BotId(const Bot& bot) const override;
    void Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) override;

    ChatMessage Read(const Bot& bot, const json::Object& data) const override;
    json::Object WithText(json::Object data, const std::string& text) const override;
    ai::BotAppResponseData Describe(const Bot& bot, const json::Object& data, const std::string& command) override;
    bool TakesAnyKind() const override { return false; }
    bool HasFolder() const override { return false; }

    std::vector<std::string> PiecesOf(const std::string& markdown) const override;
    void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                  const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;
    std::unique_ptr<agents::BotChat> Talk(const ChatMessage& message, const std::stop_token& stop) override;

    // Shows a message that grows: each call replaces its text, until the last one. False when the platform takes no
    // more answers to the message in `chat`.
    bool ReplyStream(const Chat& chat, const std::string& stream_id, const std::string& markdown, bool is_last,
                     const std::stop_token& stop);

private:
    void Welcome(const Bot& bot, const std::string& req_id);
    std::string TextOf(const Bot& bot, const json::Object& data) const;
    // Sends a frame, and after a pause again while the platform is busy: not to somebody without patience.
    WsFrame Send(const Bot& bot, const WsFrame& frame, std::chrono::milliseconds patience, const std::stop_token& stop);
    // Whether the platform takes the answer to a message. Throws Error when it may take it later.
    bool Respond(const Chat& chat, std::string_view command, json::Object body, std::chrono::milliseconds patience,
                 const std::stop_token& stop);
    // Sends what answers no message. Throws Error, also when the platform refuses it.
    json::Object Request(const Bot& bot, std::string_view command, json::Object body, const std::stop_token& stop = {});

    const std::string url_;
    AiBotConnections& connections_;
    BotCommands& commands_;
    AnswerQueue& answers_;
};

}  // namespace chat
