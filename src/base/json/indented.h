#pragma once

#include <string>

#include "base/json/json.h"

namespace json {

// For files that people read and edit: a line for each member, indented by two spaces, and a line feed at the end.
std::string IndentedText(const Value& value);

}  // namespace json
