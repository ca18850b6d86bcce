#pragma once

#include <chrono>
#include <compare>
#include <optional>
#include <string_view>

namespace engine {

// A moment as people and nodes write it, taken as UTC unless it names its zone.
struct DateTime {
    std::chrono::sys_seconds second;
    std::chrono::nanoseconds fraction;

    auto operator<=>(const DateTime&) const = default;
};

// Reads "2026-03-02 09:05:07"; the hour may have one digit, and a fraction of a second may follow. With a "T" in place
// of the blank it may end in a zone, as the times of data tables do: "2026-03-02T09:05:07.12+01:00".
std::optional<DateTime> ParseDateTime(std::string_view text);

}  // namespace engine
