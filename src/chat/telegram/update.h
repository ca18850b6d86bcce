#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Reads the members of what Telegram delivers. One that is missing, or of another kind, counts as empty.
namespace chat {

inline const json::Object* ObjectIn(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value ? value->if_object() : nullptr;
}
inline std::int64_t NumberIn(const json::Object* object, std::string_view key) {
    const json::Value* const value = object ? object->if_contains(key) : nullptr;
    return value && value->is_int64() ? value->get_int64() : 0;
}
inline std::string TextIn(const json::Object* object, std::string_view key) {
    const json::Value* const value = object ? object->if_contains(key) : nullptr;
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

// A button that somebody has pressed under a message of a bot.
struct PressedButton {
    std::string updateId;  // the same when Telegram delivers it again
    std::string queryId;   // for `answerCallbackQuery`
    std::string data;      // by which the bot knows the button
    std::int64_t sender = 0;
    std::int64_t chat = 0;
    std::int64_t message = 0;
    std::string text;   // of the message; "" when it is too old
    json::Value marks;  // such as what is bold there

    static PressedButton Read(const json::Object& update) {
        const json::Object* const query = ObjectIn(update, "callback_query");
        const json::Object* const from = query ? ObjectIn(*query, "from") : nullptr;
        const json::Object* const message = query ? ObjectIn(*query, "message") : nullptr;
        return {.updateId = std::to_string(NumberIn(&update, "update_id")),
                .queryId = TextIn(query, "id"),
                .data = TextIn(query, "data"),
                .sender = NumberIn(from, "id"),
                .chat = NumberIn(message ? ObjectIn(*message, "chat") : nullptr, "id"),
                .message = NumberIn(message, "message_id"),
                .text = TextIn(message, "text"),
                .marks = message && message->contains("entities") ? message->at("entities") : json::Array()};
    }
};

}  // namespace chat
