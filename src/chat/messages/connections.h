#pragma once

#include <condition_variable>
#include <list>
#include <mutex>
#include <stop_token>
#include <thread>

#include "chat/bots/bot.h"
#include "state/broadcast.h"

namespace chat {

class BotProblems;
class Bots;
class MessageFlow;
class Platform;

// Listens to every bot whose platform doesn't call this server. A single process does so for the whole installation:
// platforms drop the first of two connections of one bot, or hand each only a part of the messages.
class Connections {
public:
    // The lock of the process that has the connections: whoever wants to use one asks its holder.
    static constexpr const char* kLock = "ChatBots";

    Connections(Bots& bots, MessageFlow& flow, BotProblems& problems, state::Broadcast& broadcast);

    // Makes the connections follow the stored credentials, until told to stop.
    void Run(const std::stop_token& stop);

private:
    struct Connection {
        Platform* platform;
        Bot bot;
        std::jthread thread;
    };
    void Follow();
    void Listen(Platform& platform, const Bot& bot, const std::stop_token& stop);

    Bots& bots_;
    MessageFlow& flow_;
    BotProblems& problems_;
    std::mutex mutex_;  // guards `has_changed_`
    std::condition_variable_any changed_;
    bool has_changed_ = false;
    std::list<Connection> connections_;
    state::Subscription subscription_;
};

}  // namespace chat
