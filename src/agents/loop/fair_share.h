#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace agents {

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

}  // namespace agents
