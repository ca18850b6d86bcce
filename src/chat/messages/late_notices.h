#pragma once

#include <cstdint>
#include <string>

#include "chat/delivery/delivery.h"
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
    std::int64_t place = 0;  // those with a lower one go first
    base::Time repeatAt;     // see Delivery
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LateNotice, (), (id, project, triggerApp, credId, triggerData, text, place, repeatAt, createAt))

// Notices that wait until their platform takes them.
class LateNotices {
public:
    LateNotices(storage::Databases& databases, Bots& bots, state::Membership& membership);

    // Says a text in the chat of this message: now, or else as soon as the platform takes it. Throws Error when it
    // never will.
    void Tell(Platform& platform, const ChatMessage& message, const std::string& text);
    // Says it later: at this time, or soon.
    void Add(const Platform& platform, const ChatMessage& message, const std::string& text, base::Time at = {});
    // Sends those that wait.
    void Run(const std::stop_token& stop) { delivery_.Run(stop); }

private:
    Delivery<LateNotice>::Sending Prepare(const LateNotice& notice);

    storage::Databases& databases_;
    Bots& bots_;
    Delivery<LateNotice> delivery_;
};

}  // namespace chat
