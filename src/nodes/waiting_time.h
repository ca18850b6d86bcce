#pragma once

#include <algorithm>
#include <chrono>
#include <string_view>

#include "engine/node.h"

namespace nodes {

// How long a node waits by this setting, which is in seconds: a century at most, since much more would overflow the
// clocks.
template <class Duration = std::chrono::seconds>
Duration WaitingTime(const engine::Settings& settings, std::string_view key) {
    constexpr double kCentury = 100. * 366 * 24 * 3600;
    const std::chrono::duration<double> wanted(std::min(std::max(0., settings.Number(key)), kCentury));
    return std::chrono::duration_cast<Duration>(wanted);
}

}  // namespace nodes
