#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/platform.h"
#include "chat/platforms/weixin_api.h"

namespace chat {

// The parameters of an app's credential.
struct WeiXinWork {
    std::string corpId;
    std::string corpSecret;
    std::string agentId;
    std::string token;
    std::string encodingAesKey;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(WeiXinWork, (), (corpId, corpSecret, agentId, token, encodingAesKey))

// WeCom's customer service. A credential stands for an app of a company, which has any number of accounts; each account
// is a bot of its own here, whose id is that of the account.
class WecomKefu final : public Platform {
public:
    WecomKefu(http::Client& client, const std::string& address, state::Cache& cache, const ChatTexts& texts)
        : Platform("weixin-kefu", "weixin-kefu-trigger", "weixin-work", "WeCom customer service", texts),
          api_(client, address, WeixinApi::Service::WeCom, cache),
          cache_(cache) {}

    static WeixinApp AppOf(const Bot& bot) {
        const auto app = bot.As<WeiXinWork>();
        return {app.corpId, app.corpSecret};
    }
    WeixinApi& Api() { return api_; }

    std::string BotId(const Bot& bot) const override;
    // WeCom calls this server.
    bool IsListenedTo(const Bot& /*bot*/) const override { return false; }
    void Listen(const Bot& /*bot*/, MessageFlow& /*flow*/, const std::stop_token& /*stop*/) override {}
    bool HasCommands() const override { return false; }
    bool HasFolder() const override { return false; }
    ChatMessage Read(const Bot& bot, const json::Object& data) const override;
    json::Object WithText(json::Object data, const std::string& text) const override;

    // Sends content of a kind, such as {"content": ...} of "text", and returns WeCom's answer. Throws Error when WeCom
    // doesn't take it.
    json::Object Send(const Chat& chat, std::string_view kind, const json::Object& content,
                      const std::stop_token& stop = {});
    // What is left of a text that is too long for one message.
    struct Rest {
        std::vector<std::string> pieces;
        std::int64_t answers = 0;  // which the customer's message has, if the first piece has arrived already
        bool isRepeated = false;   // the next piece was Unconfirmed
    };
    // Where more pieces are needed than WeCom takes, the last one ends with a mark. `keep` gets what is left of a long
    // text before each piece, and whoever has been cut off goes on with that.
    void SendText(const Chat& chat, Rest rest, const std::stop_token& stop,
                  const std::function<void(const Rest&)>& keep = {});
    // By this code WeCom refuses a message while a colleague serves the customer.
    static constexpr int kForColleague = 95018;
    static bool IsForColleague(const base::Error& error);
    std::vector<std::string> PiecesOf(const std::string& markdown) const override;
    void SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                  const std::stop_token& stop) override;
    void SendFile(const Chat& chat, const base::NamedFile& file) override;

private:
    std::optional<json::Object> Greet(const Chat& chat, const json::Object& text, const std::stop_token& stop);
    std::int64_t AnswersTo(const Chat& chat);
    void NoteAnswers(const Chat& chat, std::int64_t count);
    std::int64_t BeginAnswer(const Chat& chat);

    WeixinApi api_;
    state::Cache& cache_;  // holds how many answers each message has
};

BOOST_DESCRIBE_STRUCT(WecomKefu::Rest, (), (pieces, answers))

}  // namespace chat
