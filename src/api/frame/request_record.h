#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json/json.h"

// Turns requests into the records that handlers take. The rules are in request_record.cpp, once for all types.
namespace api {

struct Call;

// How a route takes its body. A broken one is always refused with "requestError.invalidParams"; the text differs.
enum class Body {
    Json,           // "Invalid parameters" in the caller's language
    JsonWithCause,  // the same in English, with the parser's message
    FormOrJson,     // a form or JSON, whatever the caller says it is; may be empty
    Files,          // a form with files, which the handler reads by http::ReadMultipart
};

using Texts = std::vector<std::pair<std::string, std::string>>;

// False when the text is no such value; the target then stays as it is.
bool ReadText(std::string_view text, std::string& target);
bool ReadText(std::string_view text, std::int64_t& target);
bool ReadText(std::string_view text, int& target);
bool ReadText(std::string_view text, double& target);
bool ReadText(std::string_view text, bool& target);

// What a text of a request is, which decides how long it may be. The names of members tell it (request_record.cpp). A
// record may say otherwise once:
//     static constexpr TextMember kTexts[] = {{"keyword", TextKind::Any}};
enum class TextKind { Any, Name, SearchWord, Path };
struct TextMember {
    std::string_view name;
    TextKind kind;
};
TextKind UsualKind(std::string_view member);
// Throws Error (invalidParams) for one that is too long.
void CheckLength(TextKind kind, std::string_view member, std::string_view text);

template <json::Record T>
void CheckLengths(const T& record) {
    json::ForEachMember<T>([&](auto member) {
        TextKind kind = UsualKind(member.name);
        if constexpr (requires { T::kTexts; }) {
            for (const TextMember& text : T::kTexts)
                if (text.name == member.name) kind = text.kind;
        }
        const auto check = [&](const std::string& text) { CheckLength(kind, member.name, text); };
        const auto& value = record.*member.pointer;
        if constexpr (requires { check(value); }) check(value);
        else if constexpr (requires { check(value.value()); }) check(value.value_or(""));
        else if constexpr (requires { check(value.front()); }) std::ranges::for_each(value, check);
        else if constexpr (requires { CheckLengths(value.front()); })
            for (const auto& record : value) CheckLengths(record);
    });
}

// A type-erased record.
struct Target {
    void* record;
    void (*readJson)(const json::Value& value, void* record);
    // Fills the members that have one of the names. Returns the first name whose text did not fit, else "".
    std::string (*readTexts)(const Texts& texts, void* record);
};

// Path parameters fill the members of their names. The others come from the query (GET, DELETE) or the body.
void ReadRequest(const Call& call, const Target& target);

template <json::Record T>
std::string ReadTexts(const Texts& texts, void* record) {
    std::string wrong;
    const auto& keys = json::KeysOf<T>();
    std::size_t index = 0;
    json::ForEachMember<T>([&](auto member) {
        const std::string& key = keys[index++];
        auto& target = static_cast<T*>(record)->*member.pointer;
        if constexpr (requires { ReadText(std::string_view(), target); }) {
            for (const auto& [name, text] : texts) {
                if (name != key) continue;
                if (!ReadText(text, target) && wrong.empty()) wrong = key;
                break;
            }
        }
    });
    return wrong;
}

template <json::Record T>
T ReadRecord(const Call& call) {
    T record{};
    ReadRequest(call, {&record, [](const json::Value& value, void* to) { json::Read(value, *static_cast<T*>(to)); },
                       &ReadTexts<T>});
    CheckLengths(record);
    return record;
}

}  // namespace api
