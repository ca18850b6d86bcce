#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "runs/records/execution.h"

namespace runs {

// Nodes hand on what their run was started with, whole or in part, and callers send up to 32 MB. So a large text is
// stored only where it came in, in the run's trigger data. In every other place stands an excerpt, which says where it
// is there.
struct Excerpt {
    std::int64_t at = 0;
    std::int64_t size = 0;
    bool isEscaped = false;  // the data have "\u003c" in place of "<", and the same for ">" and "&"
};
BOOST_DESCRIBE_STRUCT(Excerpt, (), (at, size, isEscaped))

// A shorter text isn't worth it.
inline constexpr std::size_t kLargeText = 64 << 10;

// Nothing for one that isn't large, or doesn't stand in these data.
std::optional<Excerpt> FindExcerpt(std::string_view data, std::string_view text);
std::string ReadExcerpt(std::string_view data, const Excerpt& excerpt);

// With this begins what the column `workflow_output` holds instead of an output.
inline constexpr std::string_view kExcerptMark =
    "\x01"
    "excerpt";
// That text; nothing where the column holds the output itself.
std::optional<std::string> StoredOutput(const Execution& run);
// That text for an output that is empty, but was set: a caller who waits for it hears so.
std::string StoredEmptyOutput();
// The inverse, for a row that was read.
std::string ReadOutput(std::string_view data, std::string stored);

}  // namespace runs
