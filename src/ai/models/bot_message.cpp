/*
 * Decides whether a bot's message goes to a model as something to look at, and joins its parts
 * into one user message.
 */
#include "ai/models/bot_message.h"

#include <algorithm>

#include "ai/models/providers.h"

namespace ai {
namespace {

// Takes both forms of an address. Null, another type or an object without a text under "url" gives
// an empty string, which VisionMessage skips.
std::string AddressIn(const json::Value& value) {
    const json::Value* const address = value.is_object() ? value.get_object().if_contains("url") : &value;
    return address && address->is_string() ? std::string(address->get_string()) : std::string();
}

}  // namespace

// One file among the parts rules out the whole message, even beside an image.
bool IsSupportVisionMessage(std::string_view provider, std::string_view model, const BotRespMessage& message) {
    const auto has = [&](auto&& test) { return std::ranges::any_of(message.visions, test); };
    return message.type != "text" &&
           has([](const VisionContent& part) { return part.type == "image_url" || part.type == "video_url"; }) &&
           !has([](const VisionContent& part) { return part.type == "file_url"; }) && TakesImages(provider, model);
}

Message VisionMessage(const BotRespMessage& message) {
    Message whole{.role = "user"};
    for (const VisionContent& part : message.visions) {
        // Texts are joined by line ends, with none before the first.
        if (!part.text.empty()) whole.content += (whole.content.empty() ? "" : "\n") + part.text;
        if (std::string image = AddressIn(part.imageUrl); !image.empty()) whole.images.push_back(std::move(image));
    }
    return whole;
}

}  // namespace ai
