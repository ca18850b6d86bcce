#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace workspace {

// What a workbook's cell shows of its number.
enum class NumberKind { Plain, Percentage, Date, Time, Duration };

// By the number of a format that every workbook has, or by the code of one of its own: "dd.mm.yyyy hh:mm".
NumberKind KindOfFormat(std::int64_t id);
NumberKind KindOfFormat(std::string_view code);

// How many digits a format such as "00000" shows at least, as of postal codes; 0 for another one.
std::size_t MinDigitsOf(std::string_view code);

// "3.5", "2026-03-02", "2026-03-02 09:05:00" or "09:05:00"; a duration may be "38:30:00". A number that is no date is
// given as a number, 12.5% as 0.125.
std::string ShownNumber(double number, NumberKind kind, bool counts_from_1904);

}  // namespace workspace
