#pragma once

#include "base/json/json.h"

namespace json {

// The object or list with which a text begins, and how many bytes it takes.
struct Front {
    Value value;
    std::size_t length = 0;
};
// Nothing where none stands whole.
std::optional<Front> ParseFront(std::string_view text);

}  // namespace json
