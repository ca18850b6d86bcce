#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "base/json/json.h"
#include "workflows/document/definition.h"

namespace nodes {

// A schedule gives the server's local time without an offset, which a column of times would take for UTC. Returns what
// a node's setting lists, with the server's offset behind each such time that an expression takes directly from a
// schedule into a column of times; nothing if there is none. A member of an element is named after its column, unless
// the element names one in `column`.
std::optional<json::Value> WithOffsets(std::string_view key, const json::Value& value,
                                       const workflows::Definition& definition, const workflows::Definition::Node& node,
                                       const std::function<bool(std::string_view)>& is_time_column);

}  // namespace nodes
