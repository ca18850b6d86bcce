#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

namespace chat {

// What Markdown marks within a line.

// Text that stands out, such as "**this**".
struct Emphasis {
    std::string_view text;
    std::string_view mark;
    std::size_t end = 0;  // where the rest of the line begins
};
// What begins at this place.
std::optional<Emphasis> EmphasisAt(std::string_view line, std::size_t at);

// "[text](address)".
struct Link {
    std::string_view text;
    std::string_view address;
    std::size_t end = 0;
};
std::optional<Link> LinkAt(std::string_view line, std::size_t at);

}  // namespace chat
