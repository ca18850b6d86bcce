#pragma once

#include <cstdint>
#include <string>

#include "base/json/json.h"

namespace accounts {

// Forms send arbitrary values: one of another type counts as missing, and leaves the target as it is.
void Take(const json::Value& value, std::string& target);
void Take(const json::Value& value, bool& target);
void Take(const json::Value& value, std::int64_t& target);
void Take(const json::Value& value, double& target);

// What a credential's parameters say of the members of `T`, a record of whoever uses the credential.
template <json::Record T>
T ReadParameters(const json::Object& parameters) {
    T record;
    json::ForEachMember<T>([&](auto member) {
        if (const json::Value* value = parameters.if_contains(json::KeyOf<T>(member.name)))
            Take(*value, record.*member.pointer);
    });
    return record;
}

}  // namespace accounts
