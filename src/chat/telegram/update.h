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

}  // namespace chat
