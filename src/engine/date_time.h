#pragma once

#include <chrono>
#include <compare>
#include <optional>
#include <string_view>

namespace engine {

// A moment as people write it into conditions, taken as UTC.
struct DateTime {
    std::chrono::sys_seconds second;
    std::chrono::nanoseconds fraction;

    auto operator<=>(const DateTime&) const = default;
};

// Reads "2026-03-02 09:05:07"; the hour may have one digit, and a fraction of a second may follow.
std::optional<DateTime> ParseDateTime(std::string_view text);

}  // namespace engine
