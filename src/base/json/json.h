#pragma once

#include <boost/describe.hpp>
#include <boost/json/value.hpp>
#include <boost/mp11.hpp>

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/error.h"
#include "base/time.h"

// JSON values, their text, and records that become JSON and back.
//
// A record is a struct with a BOOST_DESCRIBE_STRUCT line; its JSON keys are its member names. It may say otherwise
// once:
//     static constexpr json::Keys kJsonKeys = json::Keys::Snake;                     // secretId becomes "secret_id"
//     static constexpr json::KeyName kJsonNames[] = {{"telegramId", "telegramID"}};  // single exceptions
//     static constexpr std::string_view kJsonOptional[] = {"ico"};                   // left out when empty or 0
namespace json {

using Value = boost::json::value;
using Object = boost::json::object;
using Array = boost::json::array;

// Throws Error (invalidParams) whose message says what is wrong. Integers up to 64 bits stay exact.
Value Parse(std::string_view text);

enum class Escape { None, Html };

// The one writer: members in the order in which they stand, numbers as JavaScript prints them, invalid UTF-8 replaced.
// Equal values give equal bytes.
std::string Text(const Value& value, Escape escape = Escape::None);
// The same without making a value of an object, which would copy it.
std::string ObjectText(const Object& object, Escape escape = Escape::None);
template <std::same_as<Object> T>
std::string Text(const T& object, Escape escape = Escape::None) {
    return ObjectText(object, escape);
}

enum class Keys { AsNamed, Snake, Capital };  // secretId, secret_id, SecretId
struct KeyName {
    std::string_view member;
    std::string_view key;
};

// Members whose names would be C++ keywords end in an underscore, which external names leave out.
constexpr std::string_view PlainName(std::string_view member) {
    return member.ends_with('_') ? member.substr(0, member.size() - 1) : member;
}
// secretId becomes secret_id.
std::string SnakeCase(std::string_view member);

template <class T>
concept Record = boost::describe::has_describe_members<T>::value && !std::is_union_v<T>;

template <Record T, class Visitor>
constexpr void ForEachMember(Visitor&& visitor) {
    boost::mp11::mp_for_each<
        boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_inherited>>(visitor);
}

template <Record T>
std::string KeyOf(std::string_view member) {
    if constexpr (requires { T::kJsonNames; }) {
        for (const KeyName& name : T::kJsonNames)
            if (name.member == member) return std::string(name.key);
    }
    std::string key(PlainName(member));
    if constexpr (requires { T::kJsonKeys; }) {
        if (T::kJsonKeys == Keys::Snake) return SnakeCase(member);
        if (T::kJsonKeys == Keys::Capital) key[0] = static_cast<char>(key[0] - 'a' + 'A');
    }
    return key;
}

// The keys of a record's members, in declared order.
template <Record T>
const std::vector<std::string>& KeysOf() {
    static const std::vector<std::string> keys = [] {
        std::vector<std::string> all;
        ForEachMember<T>([&](auto member) { all.push_back(KeyOf<T>(member.name)); });
        return all;
    }();
    return keys;
}

template <class T>
bool IsEmpty(const T& value) {
    if constexpr (requires { value.empty(); }) return value.empty();
    else if constexpr (std::is_arithmetic_v<T>) return value == 0;
    else return false;
}

// Whether the record leaves this member out of its text.
template <Record T, class Member>
bool IsLeftOut(std::string_view member, const Member& value) {
    if constexpr (requires { T::kJsonOptional; }) {
        for (const std::string_view optional : T::kJsonOptional)
            if (optional == member) return IsEmpty(value);
    }
    return false;
}

inline Value ToValue(const Value& value) { return value; }
inline Value ToValue(const Object& value) { return value; }
inline Value ToValue(const Array& value) { return value; }
inline Value ToValue(bool value) { return value; }
inline Value ToValue(double value) { return value; }
inline Value ToValue(base::Time value) { return Value(base::Rfc3339(value)); }
inline Value ToValue(std::string_view value) { return Value(value); }
inline Value ToValue(const std::string& value) { return Value(std::string_view(value)); }
inline Value ToValue(const char* value) { return Value(value); }
template <std::integral T>
Value ToValue(T value) {
    return Value(value);
}
template <class T>
Value ToValue(const std::optional<T>& value);
template <class T>
Value ToValue(const std::vector<T>& list);
template <class T>
Value ToValue(const std::map<std::string, T>& members);
template <Record T>
Value ToValue(const T& record);

template <class T>
Value ToValue(const std::optional<T>& value) {
    return value ? ToValue(*value) : Value(nullptr);
}
template <class T>
Value ToValue(const std::vector<T>& list) {
    Array array;
    array.reserve(list.size());
    for (const auto& item : list) array.push_back(ToValue(item));
    return array;
}
template <class T>
Value ToValue(const std::map<std::string, T>& members) {
    Object object;
    for (const auto& [key, value] : members) object.emplace(key, ToValue(value));
    return object;
}
template <Record T>
Value ToValue(const T& record) {
    Object object;
    const auto& keys = KeysOf<T>();
    object.reserve(keys.size());
    std::size_t index = 0;
    ForEachMember<T>([&](auto member) {
        const std::string& key = keys[index++];
        const auto& value = record.*member.pointer;
        if (!IsLeftOut<T>(member.name, value)) object.emplace(key, ToValue(value));
    });
    return object;
}

// Reading is forgiving where callers differ: keys match regardless of case, unknown members are ignored, missing ones
// and null leave the target as it is. A value of another type throws Error (invalidParams) that names the member.
[[noreturn]] void WrongType(std::string_view expected, const Value& found);
void Read(const Value& value, bool& target);
void Read(const Value& value, std::int64_t& target);
void Read(const Value& value, int& target);
void Read(const Value& value, double& target);
void Read(const Value& value, std::string& target);
void Read(const Value& value, base::Time& target);
inline void Read(const Value& value, Value& target) { target = value; }
void Read(const Value& value, Object& target);
void Read(const Value& value, Array& target);
const Value* Find(const Object& object, std::string_view key);
// Adds the member's name to the error and rethrows it.
[[noreturn]] void RethrowAt(std::string_view key, const base::Error& error);

template <class T>
void Read(const Value& value, std::optional<T>& target);
template <class T>
void Read(const Value& value, std::vector<T>& target);
template <class T>
void Read(const Value& value, std::map<std::string, T>& target);
template <Record T>
void Read(const Value& value, T& record);

template <class T>
void Read(const Value& value, std::optional<T>& target) {
    if (value.is_null()) return target.reset();
    Read(value, target.emplace());
}
template <class T>
void Read(const Value& value, std::vector<T>& target) {
    if (value.is_null()) return;
    if (!value.is_array()) WrongType("a list", value);
    target.clear();
    for (const Value& item : value.get_array()) {
        T element{};
        Read(item, element);
        target.push_back(std::move(element));
    }
}
template <class T>
void Read(const Value& value, std::map<std::string, T>& target) {
    if (value.is_null()) return;
    if (!value.is_object()) WrongType("an object", value);
    for (const auto& [key, item] : value.get_object()) Read(item, target[std::string(key)]);
}
template <Record T>
void Read(const Value& value, T& record) {
    if (value.is_null()) return;
    if (!value.is_object()) WrongType("an object", value);
    const auto& keys = KeysOf<T>();
    std::size_t index = 0;
    ForEachMember<T>([&](auto member) {
        const std::string& key = keys[index++];
        const Value* found = Find(value.get_object(), key);
        if (!found) return;
        try {
            Read(*found, record.*member.pointer);
        } catch (const base::Error& error) {
            RethrowAt(key, error);
        }
    });
}

template <class T>
T To(const Value& value) {
    T target{};
    Read(value, target);
    return target;
}

}  // namespace json
