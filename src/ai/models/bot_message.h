#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ai/models/message.h"

// What people write to the bots of the chat platforms, as workflows get it.
namespace ai {

// One part of a message. An address is a text or an object {"url"}.
struct VisionContent {
    std::string type;  // "text", "image_url", "video_url" or "file_url"
    std::string text;
    json::Value imageUrl;
    json::Value videoUrl;
    json::Value fileUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(VisionContent, (), (type, text, imageUrl, videoUrl, fileUrl))

struct BotRespMessage {
    std::vector<VisionContent> visions;
    std::string text;
    std::string type;  // "text", "vision" and others

    static constexpr std::string_view kJsonOptional[] = {"visions", "text"};
};
BOOST_DESCRIBE_STRUCT(BotRespMessage, (), (visions, text, type))

struct BotAppFromData {
    std::string id;
    std::string username;
    std::string chatType;
};
BOOST_DESCRIBE_STRUCT(BotAppFromData, (), (id, username, chatType))

// The output of the triggers that a bot starts.
struct BotAppResponseData {
    std::string command;
    json::Value cmdParameters;  // null of a message without text
    BotRespMessage message;
    BotAppFromData from;
    std::string origin;
    std::vector<std::string> files;  // what came with it, by the whole paths
};
BOOST_DESCRIBE_STRUCT(BotAppResponseData, (), (command, cmdParameters, message, from, origin, files))

// Whether the message has parts to look at that this model can take. Files are none.
bool IsSupportVisionMessage(std::string_view provider, std::string_view model, const BotRespMessage& message);
// The parts of a message as a model gets them.
Message VisionMessage(const BotRespMessage& message);

}  // namespace ai
