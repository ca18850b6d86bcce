#pragma once

#include "base/json/json.h"

namespace json {

// The object or list with which a text begins, and how many bytes it takes.
struct Front {
    Value value;
    std::size_t length = 0;
};
// Nothing where none stands whole. `too_deep` gets the length of a beginning that opens more brackets than any value
// has: whoever looks for data behind it goes on there, since each bracket would take as long again.
std::optional<Front> ParseFront(std::string_view text, std::size_t* too_deep = nullptr);

}  // namespace json
