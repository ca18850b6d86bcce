#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/json.h"

namespace chat {

// What WeCom hands out of an account's conversations, and what the runs that it starts get. Of other kinds of messages
// only the common members are kept.
struct KfText {
    std::string content;
    std::string menuId;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(KfText, (), (content, menuId))

struct KfEvent {
    std::string eventType;
    std::string scene;
    std::string openKfid;
    std::string externalUserid;
    std::string welcomeCode;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(KfEvent, (), (eventType, scene, openKfid, externalUserid, welcomeCode))

struct KfImage {
    std::string mediaId;
    std::string mediaUrl;  // where this server keeps it

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(KfImage, (), (mediaId, mediaUrl))

inline constexpr std::int64_t kFromCustomer = 3;

struct KfMessage {
    std::string msgid;
    std::string openKfid;
    std::string externalUserid;  // the customer
    std::int64_t sendTime = 0;
    std::int64_t origin = 0;  // kFromCustomer; 4: an event, 5: from a colleague who serves the customer
    std::string servicerUserid;
    std::string msgtype;
    std::optional<KfText> text;
    std::optional<KfEvent> event;
    std::optional<KfImage> image;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(KfMessage, (),
                      (msgid, openKfid, externalUserid, sendTime, origin, servicerUserid, msgtype, text, event, image))

}  // namespace chat
