#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>

namespace chat {

// Text that stands out, such as "**this**".
struct Emphasis {
    std::string_view text;
    std::string_view mark;
    std::size_t end = 0;  // where the rest of the line begins
};

// "[text](address)".
struct Link {
    std::string_view text;
    std::string_view address;
    std::size_t end = 0;
};

// Finds what Markdown marks within a line. Callers ask from the beginning of the text to its end: a search goes on
// where the one before has ended, so that a long line takes no longer than several short ones.
class MarkdownSpans {
public:
    explicit MarkdownSpans(std::string_view text) : text_(text) {}

    // What begins at this place.
    std::optional<Emphasis> EmphasisAt(std::size_t at);
    std::optional<Link> LinkAt(std::size_t at);

private:
    // The first place behind `from` that fits, or the end of the line. `found` is the result of the search before.
    template <class Fits>
    std::size_t Find(std::size_t& found, std::size_t from, const Fits& fits) const;

    const std::string_view text_;
    std::array<std::size_t, 4> emphasis_ends_{};  // of each mark
    std::size_t text_end_ = 0;                    // of a link
    std::size_t address_end_ = 0;
};

}  // namespace chat
