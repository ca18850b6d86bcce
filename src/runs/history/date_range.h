#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace runs {

// Dates are local ones: "2025-03-09".
std::string DateDaysAgo(int days);

// Every date from the first to the last, which daily charts show. Empty when one of them is no date, when they are the
// wrong way round, and for more than ten years. Where one is missing: the eight days until yesterday.
std::vector<std::string> GetDateRange(std::string_view start, std::string_view end);

}  // namespace runs
