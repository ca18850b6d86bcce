#pragma once

#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace json {

// The object or list that a text holds; nothing for every other text, and for one nested so deeply that a document
// around it could not be read again.
std::optional<Value> ParseStructure(std::string_view text);

}  // namespace json
