#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The typed comparisons that people choose in the editor: "Number", "String", "Boolean" and "Date&Time", each with its
// operations.
namespace engine {

// How comparisons differ between condition nodes and the stop conditions of repetitions.
struct ComparisonRules {
    bool ignoresBlanks = false;    // around numbers and times
    bool takesAnyBoolean = false;  // "true" in any case is true, everything else false; no text fails
    bool equalTimesMatch = false;  // both "after" and "before"; fractions of a second don't count
};

// Thrown when a value isn't what its comparison needs.
struct Unreadable {
    enum class As : std::uint8_t { Number, Integer, Boolean, DateTime, Pattern };
    int value;  // 1 or 2
    As as;
    std::string reason = {};  // why a pattern is invalid
};

inline constexpr std::string_view kDateTimeLayout = "2006-01-02 15:04:05";
inline constexpr std::string_view kAfter = "2006-01-02 15:04:05#after";
inline constexpr std::string_view kBefore = "2006-01-02 15:04:05#before";
inline constexpr std::string_view kUnixAfter = "unix_timestamp_after";
inline constexpr std::string_view kUnixBefore = "unix_timestamp_before";

// Whether both times name their zones. Only then are they compared with offsets behind the server's local times
// (Scope::withOffsets): a time that somebody has written without one beside a local time is local, too.
bool HaveOffsets(std::string_view time1, std::string_view time2);

// Nothing when there is no such type or operation. The first value is read before the second.
std::optional<bool> Compare(std::string_view type, std::string_view value1, std::string_view operation,
                            std::string_view value2, const ComparisonRules& rules);

}  // namespace engine
