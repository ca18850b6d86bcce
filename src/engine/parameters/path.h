#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "runs/live/run.h"

namespace engine {

// A value as expressions give it: a text without quotes, a number in plain digits, null as "", anything else as JSON.
std::string TextOf(const json::Value& value);

// What a path leads to, as text.
struct Found {
    std::optional<std::string> text = "";  // nothing for null
    bool isMissing = false;                // it leads nowhere
};

// What a path leads to among the results of a run's nodes. Its parts are separated by dots: the id of a node, a member
// of its record, and then down into the value. In a list a part is a number from 0, "-1" for the last element and so
// on, or "#" for the length; in a name "*" stands for any characters. Among a node's outputs "-1" is the last that
// `reader`, the instance that asks, finds finished.
// `with_offsets`: as in Scope.
Found Select(const runs::Run& run, const runs::Instance& reader, std::string_view path, bool with_offsets = false);

}  // namespace engine
