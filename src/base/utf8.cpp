/*
 * Checks or repairs text one sequence at a time; a SequenceLength of 0 marks a bad start.
 */
#include "base/utf8.h"

namespace base {

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        const std::size_t length = SequenceLength(text);
        if (length == 0) return false;
        text.remove_prefix(length);
    }
    return true;
}

std::string ToUtf8(std::string_view text) {
    std::string valid;
    valid.reserve(text.size());
    while (!text.empty()) {
        const std::size_t length = SequenceLength(text);
        valid += length ? text.substr(0, length) : kReplacement;
        // Skips a single bad byte, so that valid text right after it is kept.
        text.remove_prefix(length ? length : 1);
    }
    return valid;
}

}  // namespace base
