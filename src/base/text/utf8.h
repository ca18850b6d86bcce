#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace base {

// U+FFFD, which replaces invalid bytes.
inline constexpr std::string_view kReplacement = "\xEF\xBF\xBD";

// The length of the valid UTF-8 sequence at the front, 0 when there is none.
inline std::size_t SequenceLength(std::string_view text) {
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
    const auto follows = [&](std::size_t at, unsigned from = 0x80, unsigned to = 0xBF) {
        return at < text.size() && byte(at) >= from && byte(at) <= to;
    };
    const unsigned first = byte(0);
    if (first < 0x80) return 1;
    if (first >= 0xC2 && first <= 0xDF) return follows(1) ? 2 : 0;
    if (first >= 0xE0 && first <= 0xEF)
        return follows(1, first == 0xE0 ? 0xA0 : 0x80, first == 0xED ? 0x9F : 0xBF) && follows(2) ? 3 : 0;
    if (first >= 0xF0 && first <= 0xF4)
        return follows(1, first == 0xF0 ? 0x90 : 0x80, first == 0xF4 ? 0x8F : 0xBF) && follows(2) && follows(3) ? 4 : 0;
    return 0;
}

bool IsUtf8(std::string_view text);
// The beginning of a text, at most so many characters long. An invalid byte counts as one.
std::string_view FirstCharacters(std::string_view text, std::size_t count);
// The same, at most so many bytes long. A character that doesn't fit whole is left out.
std::string_view FirstBytes(std::string_view text, std::size_t count);
// Without a character at the end of which the last bytes are still to come.
std::string_view WholeCharacters(std::string_view text);
// Replaces each invalid byte with kReplacement.
std::string ToUtf8(std::string_view text);

}  // namespace base
