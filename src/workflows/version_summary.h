#pragma once

#include <charconv>
#include <cstdint>
#include <string_view>

namespace workflows {

// What this server itself notes as the summary of a version. Rows keep it as a sentence.
inline constexpr std::string_view kFirstVersion = "Initial version";
inline constexpr std::string_view kRollback = "Rollback to version ";  // and its number

// The version to which somebody has gone back with this one; 0 for any other summary.
inline std::int64_t RolledBackTo(std::string_view summary) {
    std::int64_t version = 0;
    if (summary.starts_with(kRollback))
        std::from_chars(summary.data() + kRollback.size(), summary.data() + summary.size(), version);
    return version;
}

}  // namespace workflows
