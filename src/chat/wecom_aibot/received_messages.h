#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <stop_token>
#include <thread>

#include "chat/bots/bot.h"

namespace chat {

// Takes messages off the thread of their connection, which must go on reading: answers wait for what it reads. They are
// received one after another, in their order. The platform delivers each only once, so a message that can't be stored
// is tried again until it is.
class ReceivedMessages {
public:
    // Once `stop` is requested, it goes on trying for half a minute.
    ReceivedMessages(std::function<void(const ChatMessage&)> receive, std::stop_token stop);
    // Its destructor waits for the messages that are still here.

    // Throws Error when too many wait: the connection must end then, so that no more come.
    void Add(ChatMessage message);

private:
    void Run(const std::stop_token& end);

    const std::function<void(const ChatMessage&)> receive_;
    const std::stop_token stop_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<ChatMessage> messages_;
    std::jthread thread_;
};

}  // namespace chat
