#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <string_view>

#include "engine/node.h"

namespace nodes {

// The seconds for which a node waits by this setting: a century at most, since much more would overflow the clocks.
inline std::chrono::seconds WaitingTime(const engine::Settings& settings, std::string_view key) {
    constexpr std::int64_t kCentury = std::int64_t(100) * 366 * 24 * 3600;
    return std::chrono::seconds(std::clamp<std::int64_t>(settings.Integer(key), 0, kCentury));
}

}  // namespace nodes
