/*
 * Checks, cuts and repairs UTF-8, with SequenceLength from the header deciding what is valid.
 * IsUtf8 and ToUtf8 walk the whole text with it, while FirstBytes and WholeCharacters look only at
 * the few bytes next to the cut.
 */
#include "base/text/utf8.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace base {

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        // Most text is ASCII, which is checked eight bytes at a time.
        if (std::uint64_t word = 0; text.size() >= sizeof word) {
            std::memcpy(&word, text.data(), sizeof word);
            // Bytes beyond ASCII have their top bit set. The mask tests all eight of these bits,
            // so the byte order doesn't matter.
            if ((word & 0x8080808080808080) == 0) {
                text.remove_prefix(sizeof word);
                continue;
            }
        }
        const std::size_t length = SequenceLength(text);
        if (length == 0) return false;
        text.remove_prefix(length);
    }
    return true;
}

std::string_view FirstCharacters(std::string_view text, std::size_t count) {
    std::size_t end = 0;
    for (; count > 0 && end < text.size(); --count) end += std::max<std::size_t>(SequenceLength(text.substr(end)), 1);
    return text.substr(0, end);
}

std::string_view FirstBytes(std::string_view text, std::size_t count) {
    if (text.size() <= count) return text;
    // text[end] is the first byte left out. If it continues a character, the cut moves back to
    // where that one begins: "aä" cut to 2 bytes gives "a".
    std::size_t end = count;
    // A character has at most three further bytes, which begin with the bits 10.
    while (end > 0 && count - end < 3 && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;
    return text.substr(0, end);
}

std::string_view WholeCharacters(std::string_view text) {
    for (std::size_t tail = 1; tail <= std::min<std::size_t>(text.size(), 3); ++tail) {
        const auto byte = static_cast<unsigned char>(text[text.size() - tail]);
        if ((byte & 0xC0) == 0x80) continue;
        const std::size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
        // With E2 82 at the end, the length is 3 but the tail only 2, so both bytes go.
        return length > tail ? text.substr(0, text.size() - tail) : text;
    }
    return text;
}

std::string ToUtf8(std::string_view text) {
    if (IsUtf8(text)) return std::string(text);
    std::string valid;
    valid.reserve(text.size());
    while (!text.empty()) {
        const std::size_t length = SequenceLength(text);
        valid += length ? text.substr(0, length) : kReplacement;
        text.remove_prefix(length ? length : 1);
    }
    return valid;
}

}  // namespace base
