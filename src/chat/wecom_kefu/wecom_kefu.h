#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "chat/bots/platform.h"
#include "chat/platforms/weixin_api.h"

namespace chat {

// WeCom's customer service. A credential stands for an app of a company, which has any number of accounts; each account
// is a bot of its own here, whose id is that of the account.
class WecomKefu final : public Platform {
public:
    WecomKefu(http::Client& client, const std::string& address, state::Cache& cache, const ChatTexts& texts)
        : Platform("weixin-kefu", "weixin-kefu-trigger", "weixin-work", "WeCom customer service", texts),
          api_(client, address, WeixinApi::Service::WeCom, cache) {}

    static WeixinApp AppOf(const Bot& bot) {
        const auto& app = bot.As<accounts::WeiXinWork>();
        return {app.corpId, app.corpSecret};
    }
    WeixinApi& Api() { return api_; }

    std::string BotId(const accounts::TypedCredential& credential) const override;
    // WeCom calls this server.
    bool IsListenedTo(const Bot& /*bot*/) const override { return false; }
    void Listen(const Bot& /*bot*/, MessageFlow& /*flow*/, const std::stop_token& /*stop*/) override {}
    bool HasCommands() const override { return false; }
    bool HasFolder() const override { return false; }
    ChatMessage Read(const Bot& bot, const json::Object& data) const override;

    // Sends content of a kind, such as {"content": ...} of "text", and returns WeCom's answer, whatever it says.
    json::Object Send(const Chat& chat, std::string_view kind, const json::Object& content, std::stop_token stop = {});
    // In pieces if it is too long for one message.
    void SendText(Chat chat, const std::string& text, const std::stop_token& stop);
    void Say(const Chat& chat, const std::string& title, const std::string& markdown,
             const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;

private:
    WeixinApi api_;
};

}  // namespace chat
