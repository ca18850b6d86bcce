#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "chat/wecom_aibot/wecom_aibot.h"
#include "state/asks.h"

namespace state {
class Locks;
}

namespace chat {

// Lets every process send over the connections of AI bots, which only one process has.
class AiBotConnections {
public:
    AiBotConnections(state::Locks& locks, state::Asks& asks);

    // Until the result is destroyed, this is the way to the bot.
    [[nodiscard]] std::shared_ptr<void> Add(const std::string& bot_id, std::shared_ptr<WecomAiBot> connection);

    // Returns how the platform has acknowledged the frame, as `WecomAiBot::SendReply` does. While the bot isn't
    // connected, it waits for so long, or until told to stop. What another process was to send when it died is sent
    // again: a second message is better than none. Throws Error.
    WsFrame Send(const std::string& bot_id, const WsFrame& frame, std::chrono::milliseconds patience,
                 const std::stop_token& stop);
    // Nobody waits any more.
    void Stop() { stop_.request_stop(); }

private:
    std::shared_ptr<WecomAiBot> Find(const std::string& bot_id);
    WsFrame SendOnce(const std::string& bot_id, const WsFrame& frame);

    state::Locks& locks_;
    state::Asks& asks_;
    std::stop_source stop_;
    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<WecomAiBot>> connections_;
    state::Subscription serving_;
};

}  // namespace chat
