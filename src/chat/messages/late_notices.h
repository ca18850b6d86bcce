#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>

#include "base/steady_clock.h"
#include "storage/database.h"
#include "storage/record.h"

namespace chat {

class Bots;
class Platform;
struct ChatMessage;

// What somebody who has written to a bot is still to hear, in answer to that message.
struct LateNotice {
    std::int64_t id = 0;
    std::string project;
    std::string triggerApp;   // names the platform, as in a run
    std::int64_t credId = 0;  // of the bot
    std::string triggerData;  // the message, as the platform delivered it
    std::string text;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LateNotice, (), (id, project, triggerApp, credId, triggerData, text, createAt))

// Notices that wait until their platform takes them. After a crash in the middle of a request one may come again.
class LateNotices {
public:
    LateNotices(storage::Databases& databases, Bots& bots) : databases_(databases), bots_(bots) {}

    // Says a text in the chat of this message: now, or else as soon as the platform takes it. Throws Error when it
    // never will.
    void Tell(Platform& platform, const ChatMessage& message, const std::string& text);
    // Tries those that wait once more, for all processes of the installation: they take turns in calling it. The longer
    // a bot's notices have waited, the rarer it tries them.
    void Send(const std::stop_token& stop);

private:
    void SendThoseOfBot(std::span<const LateNotice> notices, const std::stop_token& stop);
    bool TrySend(const LateNotice& notice, const std::stop_token& stop);
    void Delete(const LateNotice& notice, const std::stop_token& stop);

    storage::Databases& databases_;
    Bots& bots_;
    std::size_t turn_ = 0;
    std::mutex mutex_;
    std::map<std::int64_t, base::SteadyTime> pauses_;  // their ends, by the credentials of the bots
};

}  // namespace chat
