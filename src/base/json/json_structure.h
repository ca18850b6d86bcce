#pragma once

#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace json {

// The object or list that a text holds; nothing for every other text, and for one nested so deeply that a document
// around it could not be read again.
std::optional<Value> ParseStructure(std::string_view text);

// Throws Error for a value that couldn't be read again as a part of a document: one nested too deeply, or with a number
// that is too large.
void CheckReadable(const Value& value);

}  // namespace json
