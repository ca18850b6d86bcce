#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace chat {

// How a message can be answered.
struct DingtalkReply {
    std::string conversationId;
    std::string conversationType;  // "2" of a group
    std::string sessionWebhook;
    std::int64_t sessionWebhookExpiredTime = 0;  // in milliseconds since 1970
    std::string senderStaffId;                   // "" of a person outside the company

    bool IsInGroup() const { return conversationType == "2"; }
};
BOOST_DESCRIBE_STRUCT(DingtalkReply, (),
                      (conversationId, conversationType, sessionWebhook, sessionWebhookExpiredTime, senderStaffId))

struct DingtalkText {
    std::string content;
};
BOOST_DESCRIBE_STRUCT(DingtalkText, (), (content))

// What somebody has written to a robot, as DingTalk delivers it.
struct RobotMessage : DingtalkReply {
    std::string msgId;
    std::string msgtype;
    std::string senderId;
    std::string senderNick;
    std::int64_t createAt = 0;  // in milliseconds since 1970
    DingtalkText text;
    json::Value content;  // of all kinds but text

    const std::string& Sender() const { return senderStaffId.empty() ? senderId : senderStaffId; }
};
BOOST_DESCRIBE_STRUCT(RobotMessage, (DingtalkReply), (msgId, msgtype, senderId, senderNick, createAt, text, content))

// What lies in the content of a picture or a file.
struct SentFile {
    std::string downloadCode;
    std::string fileName;
};
BOOST_DESCRIBE_STRUCT(SentFile, (), (downloadCode, fileName))

// A piece of a text with pictures: one or the other.
struct RichTextItem {
    std::string type;  // "" of a text
    std::string text;
    std::string downloadCode;
};
BOOST_DESCRIBE_STRUCT(RichTextItem, (), (type, text, downloadCode))

struct RichText {
    std::vector<RichTextItem> richText;
};
BOOST_DESCRIBE_STRUCT(RichText, (), (richText))

}  // namespace chat
