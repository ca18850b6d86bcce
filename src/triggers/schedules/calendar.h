#pragma once

#include <chrono>
#include <optional>
#include <string_view>
#include <vector>

#include "triggers/schedules/local_time.h"

namespace triggers {

// When something is due, as people choose it in a form: once, at an interval, or at a time of day.
struct CalendarSpec {
    enum class Kind { Once, Interval, Daily, Weekly, Monthly };

    Kind kind = Kind::Once;
    std::optional<Moment> runAt;      // once
    std::chrono::seconds interval{};  // at least a minute
    // The others. Clocks that skip this time pass it at once; where it comes twice, the first one counts.
    int hour = 0;
    int minute = 0;
    std::vector<int> weekdays;   // 1 is Monday, 7 is Sunday. "Daily" may do without
    std::vector<int> monthDays;  // -1 is the last day
    // Due times before the start and after the end don't count.
    std::optional<Moment> startAt;
    std::optional<Moment> endAt;
    std::optional<Moment> anchor;  // from which intervals count when there is no start
};

// These throw Error (invalidParams) whose message is a key of the catalogues.
CalendarSpec::Kind ParseKind(std::string_view text);
void ParseDayTime(std::string_view text, CalendarSpec& spec);
// Sorted and without repetitions.
std::vector<int> NormalizeWeekdays(std::vector<int> days);
std::vector<int> NormalizeMonthDays(std::vector<int> days);
void Validate(const CalendarSpec& spec);

std::string_view NameOf(CalendarSpec::Kind kind);

// The first due time after `moment`, if there is one.
std::optional<Moment> Next(const CalendarSpec& spec, Moment moment, const Zone& zone);
std::vector<Moment> Upcoming(const CalendarSpec& spec, Moment moment, int count, const Zone& zone);

}  // namespace triggers
