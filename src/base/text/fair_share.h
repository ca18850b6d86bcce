#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/utf8.h"

namespace base {

// How much of each text may stay so that all of them together have at most `max` bytes. Only the longest are cut.
inline std::size_t FairShare(std::vector<std::size_t> sizes, std::size_t max) {
    std::ranges::sort(sizes);
    for (std::size_t at = 0; at < sizes.size(); ++at) {
        const std::size_t share = max / (sizes.size() - at);
        if (sizes[at] > share) return share;
        max -= sizes[at];
    }
    return sizes.empty() ? max : sizes.back();
}

// A text of which only the middle may be missing, with about `max` bytes. With the number of its first line, it says
// which lines to read for the rest.
inline std::string BothEnds(std::string text, std::size_t max, std::int64_t first_line = 0) {
    if (text.size() <= max) return text;
    const std::string_view all = text;
    const std::string_view head = FirstBytes(all, max / 2);
    std::string_view tail = all.substr(all.size() - max / 2);
    while (!tail.empty() && (static_cast<unsigned char>(tail.front()) & 0xC0) == 0x80) tail.remove_prefix(1);
    const std::string_view gap = all.substr(head.size(), all.size() - head.size() - tail.size());
    const std::int64_t before = std::ranges::count(head, '\n');
    std::string lines;
    // A first line that is cut itself would only be cut again.
    if (first_line > 0 && before > 0)
        lines = fmt::format(", in the lines {} to {}", first_line + before,
                            first_line + before + std::ranges::count(gap, '\n'));
    return fmt::format("{}\n\n[... {} bytes left out{} ...]\n\n{}", head, gap.size(), lines, tail);
}

}  // namespace base
