/*
 * Turns date texts into calendar days and back, to list the days of a chart or name a day some
 * days ago. Texts are parsed strictly, and the arithmetic is done on whole days, so months and
 * leap years come out right.
 */
#include "runs/history/date_range.h"

#include <fmt/format.h>

#include <charconv>
#include <chrono>
#include <optional>

#include "base/time.h"

namespace runs {
namespace {

constexpr std::chrono::days kMaxRange{3653};

std::optional<std::chrono::sys_days> ToDate(std::string_view text) {
    if (text.size() != 10 || text[4] != '-' || text[7] != '-') return std::nullopt;
    const auto number = [&](std::size_t at, std::size_t digits) {
        unsigned value = 0;
        const char* end = text.data() + at + digits;
        // Anything but digits gives 0. As month or day that is no date, so ok() refuses it, like
        // February 30.
        return std::from_chars(text.data() + at, end, value).ptr == end ? value : 0;
    };
    const std::chrono::year_month_day date{std::chrono::year(static_cast<int>(number(0, 4))),
                                           std::chrono::month(number(5, 2)), std::chrono::day(number(8, 2))};
    if (!date.ok()) return std::nullopt;
    return date;
}

std::string Text(std::chrono::sys_days days) {
    const std::chrono::year_month_day date(days);
    return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                       static_cast<unsigned>(date.day()));
}

}  // namespace

std::string DateDaysAgo(int days) {
    // TimeText gives local time, so the day changes at local midnight.
    return Text(ToDate(base::TimeText(base::Now()).substr(0, 10)).value() - std::chrono::days(days));
}

std::vector<std::string> GetDateRange(std::string_view start, std::string_view end) {
    // On 2025-03-10 this gives 2025-03-02 to 2025-03-09.
    if (start.empty() || end.empty()) return GetDateRange(DateDaysAgo(8), DateDaysAgo(1));
    const auto first = ToDate(start);
    const auto last = ToDate(end);
    if (!first || !last || *last - *first > kMaxRange) return {};
    std::vector<std::string> dates;
    // Both ends are included; with `last` before `first` the loop doesn't run.
    for (auto date = *first; date <= *last; date += std::chrono::days(1)) dates.push_back(Text(date));
    return dates;
}

}  // namespace runs
