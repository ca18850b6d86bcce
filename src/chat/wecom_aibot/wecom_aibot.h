#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "http/client/websocket.h"

namespace chat {

// What one side sends to the other over the connection of an AI bot.
struct WsFrame {
    struct Header {
        std::string reqId;

        static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    };
    std::string cmd;
    Header headers;
    json::Object body;
    std::int64_t errcode = 0;  // of an acknowledgement
    std::string errmsg;

    static constexpr std::string_view kJsonOptional[] = {"cmd", "body", "errcode", "errmsg"};
};
BOOST_DESCRIBE_STRUCT(WsFrame::Header, (), (reqId))
BOOST_DESCRIBE_STRUCT(WsFrame, (), (cmd, headers, body, errcode, errmsg))

// A new request id, which begins with the command that it is for.
std::string GenerateReqID(std::string_view command);

// The connection of one WeCom AI bot, over which it gets its messages and answers them. One thread listens; any thread
// may send meanwhile, and waits until the platform has acknowledged what it sends.
class WecomAiBot {
public:
    // The parameters of a bot's credential.
    struct Account {
        std::string id;
        std::string secret;

        static constexpr json::KeyName kJsonNames[] = {{"id", "bot_id"}};
    };
    // Connects. Throws Error.
    WecomAiBot(const std::string& url, Account account, const std::stop_token& stop);

    struct Events {
        std::function<void()> onAuthenticated;
        std::function<void(WsFrame)> onMessage;  // a message or an event; it must not wait for an answer of the bot
    };
    // Signs the bot in and hands over what comes, until the connection is closed; then it throws Error.
    void Listen(const Events& events);

    // Sends an answer and returns its acknowledgement, whatever its code; an empty frame when none comes in time or
    // before the connection breaks: then nobody knows whether the answer has arrived, and another one might repeat it.
    // Those under one request id go out one after another. Throws Error: with the code kNotReady when the connection
    // was closed before, or in the middle of an upload.
    WsFrame SendReply(const WsFrame& reply);

private:
    struct Reply {
        bool isSent = false;
        bool isAcknowledged = false;
        WsFrame acknowledgement;
    };
    class Turn;

    void Send(const WsFrame& frame);
    void SendHeartbeat();
    void HandleFrame(const std::string& text, const Events& events);
    bool HandleReplyAck(WsFrame& frame);
    void ThrowIfClosed(const std::string& req_id) const;

    const Account account_;
    http::WebSocket socket_;
    // Only for the thread that listens.
    bool is_authenticated_ = false;
    int missed_pongs_ = 0;

    std::mutex mutex_;  // guards what follows
    std::condition_variable changed_;
    std::string closed_;                                 // why; "": it isn't
    std::map<std::string, std::deque<Reply*>> replies_;  // by request id; the first one is under way
};

BOOST_DESCRIBE_STRUCT(WecomAiBot::Account, (), (id, secret))

}  // namespace chat
