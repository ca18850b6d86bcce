/*
 * Turns a cron expression into bit sets and searches them for the next due time. Each item of a
 * field adds its values to that field's set, and a mistake throws through Refuse. The search goes
 * over local days first, then over hours, minutes and seconds, and turns the time it finds into a
 * moment by the zone. Schedules with fixed hours and those whose hours pass take separate ways
 * there, because they treat a clock change differently.
 */
#include "triggers/schedules/schedule.h"

#include <fmt/format.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <charconv>
#include <span>
#include <string>
#include <vector>

#include "base/reason.h"
#include "base/text/values.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using std::chrono::days;
using std::chrono::seconds;

// Set for a field written as "*" or "?". It matters where the days of month and week are joined.
constexpr std::uint64_t kStar = std::uint64_t(1) << 63;
// Bits 0 to 23, so that "0-23" is recognised as every hour just as "*" is.
constexpr std::uint64_t kEveryHour = (std::uint64_t(1) << 24) - 1;

// Both ends are included. A name stands for `first` plus its index, so "jan" is 1 and "sun" is 0.
struct Field {
    int first;
    int last;
    std::span<const std::string_view> names = {};  // of the values from `first` on
};

constexpr std::string_view kMonths[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                        "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr std::string_view kDays[] = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};

constexpr Field kSecond{0, 59};
constexpr Field kMinute{0, 59};
constexpr Field kHour{0, 23};
constexpr Field kDay{1, 31};
constexpr Field kMonth{1, 12, kMonths};
constexpr Field kWeek{0, 6, kDays};

template <class... Values>
[[noreturn]] void Refuse(fmt::format_string<Values...> format, Values&&... values) {
    base::ThrowInvalid(fmt::format(format, std::forward<Values>(values)...), base::OnPages("error.schedule"));
}

std::vector<std::string> Split(std::string_view text, const char* separators) {
    std::vector<std::string> parts;
    boost::split(parts, text, boost::is_any_of(separators));
    return parts;
}

int ParseInt(const std::string& text) {
    int value = 0;
    const char* end = text.data() + text.size();
    // from_chars takes a leading minus but no plus, and stops at the first character that doesn't
    // fit. Comparing `ptr` with the end is what refuses "5x".
    const auto read = std::from_chars(text.data(), end, value);
    if (read.ec == std::errc::result_out_of_range) Refuse("Failed to parse int from {}: value out of range", text);
    if (read.ec != std::errc() || read.ptr != end) Refuse("Failed to parse int from {}: invalid syntax", text);
    if (value < 0) Refuse("Negative number ({}) not allowed: {}", value, text);
    return value;
}

int ParseValue(const std::string& text, const Field& field) {
    const std::string lower = base::Lower(text);
    for (std::size_t at = 0; at < field.names.size(); ++at)
        if (field.names[at] == lower) return field.first + static_cast<int>(at);
    return ParseInt(text);
}

// One item of a field's list: "*", "5", "1-5", each also with a step: "*/10".
std::uint64_t ParseItem(const std::string& item, const Field& field) {
    const auto parts = Split(item, "/");
    if (parts.size() > 2) Refuse("Too many slashes: {}", item);
    const auto range = Split(parts[0], "-");
    const bool has_step = parts.size() == 2;

    std::uint64_t set = 0;
    int first = field.first;
    int last = field.last;
    // Only the part before a hyphen is looked at here, so "*-5" means the same as "*".
    if (range[0] == "*" || range[0] == "?") {
        // Bit 63 lies above the highest value of these fields, 59, so it can't be mistaken for
        // one.
        set = kStar;
    } else {
        if (range.size() > 2) Refuse("Too many hyphens: {}", item);
        first = ParseValue(range[0], field);
        // A single value with a step runs to the end of the field: "5/20" in the seconds allows 5,
        // 25 and 45.
        if (range.size() == 2) last = ParseValue(range[1], field);
        else if (!has_step) last = first;
    }
    const int step = has_step ? ParseInt(parts[1]) : 1;
    if (step < 1) Refuse("Step must be at least 1: {}", item);
    if (first < field.first) Refuse("Beginning of range ({}) below minimum ({}): {}", first, field.first, item);
    if (last > field.last) Refuse("End of range ({}) above maximum ({}): {}", last, field.last, item);
    if (first > last) Refuse("Beginning of range ({}) beyond end of range ({}): {}", first, last, item);
    // A huge step could overflow `value`. Cut to one more than the field's maximum, 60 for
    // seconds, it still leaves the range after the first value.
    for (int value = first; value <= last; value += std::min(step, field.last + 1)) set |= std::uint64_t(1) << value;
    return set;
}

std::uint64_t ParseField(const std::string& text, const Field& field) {
    std::uint64_t set = 0;
    // Empty items add nothing: "1,,5" is the same as "1,5".
    for (const std::string& item : Split(text, ","))
        if (!item.empty()) set |= ParseItem(item, field);
    return set;
}

std::string_view Spelled(std::string_view word) {
    if (word == "@yearly" || word == "@annually") return "0 0 0 1 1 *";
    if (word == "@monthly") return "0 0 0 1 * *";
    if (word == "@weekly") return "0 0 0 * * 0";
    if (word == "@daily" || word == "@midnight") return "0 0 0 * * *";
    if (word == "@hourly") return "0 0 * * * *";
    Refuse("Unrecognized descriptor: {}", word);
}

bool Has(std::uint64_t set, unsigned value) { return set >> value & 1; }

bool DayMatches(const Schedule& schedule, std::chrono::local_days date) {
    const std::chrono::year_month_day parts(date);
    if (!Has(schedule.month, unsigned(parts.month()))) return false;
    const bool of_month = Has(schedule.day, unsigned(parts.day()));
    const bool of_week = Has(schedule.week, std::chrono::weekday(date).c_encoding());
    // "The 13th and every Friday", but "Fridays" where the day of month is left open.
    return (schedule.day | schedule.week) & kStar ? of_month && of_week : of_month || of_week;
}

// The first allowed time of a day that is not before `from`.
std::optional<seconds> TimeOfDay(const Schedule& schedule, seconds from) {
    const std::chrono::hh_mm_ss start(from);
    auto minute = unsigned(start.minutes().count());
    auto second = unsigned(start.seconds().count());
    // Moving to a later hour starts its minutes and seconds from 0 again. From 10:59:30, a
    // schedule for minute 0 and second 0 of each hour thus finds 11:00:00.
    for (auto hour = unsigned(start.hours().count()); hour < 24; ++hour, minute = 0, second = 0) {
        if (!Has(schedule.hour, hour)) continue;
        for (; minute < 60; ++minute, second = 0) {
            if (!Has(schedule.minute, minute)) continue;
            for (; second < 60; ++second)
                if (Has(schedule.second, second)) return hour * 3600s + minute * 60s + second * 1s;
        }
    }
    return std::nullopt;
}

// The first allowed time on a clock that runs evenly, not before `from`.
std::optional<ClockTime> NextOnClock(const Schedule& schedule, ClockTime from, std::chrono::local_days last) {
    // Only the first day is searched from a time within it; the days after it start at midnight.
    auto date = std::chrono::floor<days>(from);
    seconds time = from - date;
    for (; date <= last; date += days(1), time = 0s)
        if (DayMatches(schedule, date))
            if (const auto found = TimeOfDay(schedule, time)) return date + *found;
    return std::nullopt;
}

}  // namespace

Schedule ParseSchedule(std::string_view expression) {
    if (expression.starts_with('@')) return ParseSchedule(Spelled(expression));
    std::vector<std::string> fields;
    const std::string_view text = base::Trim(expression);
    // Splitting an empty text would give one empty field, and the message would then count 1
    // instead of 0.
    if (!text.empty()) boost::split(fields, text, boost::is_space(), boost::token_compress_on);
    if (fields.size() != 5 && fields.size() != 6)
        Refuse("Expected 5 or 6 fields, found {}: {}", fields.size(), expression);
    // The missing field is the last one, so five fields begin with the second here: "1 2 3 4 5" is
    // 4 May at 03:02:01.
    if (fields.size() == 5) fields.emplace_back("*");

    Schedule schedule{.second = ParseField(fields[0], kSecond),
                      .minute = ParseField(fields[1], kMinute),
                      .hour = ParseField(fields[2], kHour),
                      .day = ParseField(fields[3], kDay),
                      .month = ParseField(fields[4], kMonth),
                      .week = ParseField(fields[5], kWeek)};
    // A slash anywhere in the hours is enough, so "8-18/2" counts elapsed hours too.
    schedule.hoursPass =
        schedule.hour & kStar || (schedule.hour & kEveryHour) == kEveryHour || fields[2].find('/') != std::string::npos;
    return schedule;
}

std::optional<Moment> NextDue(const Schedule& schedule, Moment moment, const Zone& zone) {
    const ClockTime now = OnClock(moment, zone);
    // Ends the search for dates that don't exist, such as 30 February, yet reaches the next 29
    // February from 2025.
    const auto last = std::chrono::floor<days>(now) + days(5 * 366);
    if (!schedule.hoursPass) {
        for (ClockTime from = now + 1s;;) {
            const auto time = NextOnClock(schedule, from, last);
            if (!time) return std::nullopt;
            // Times within a gap all map to its end: where 2:15 and 2:30 are skipped, both become
            // 3:00 and give one start.
            const Moment due = FirstMoment(*time, zone);
            if (due > moment) return due;
            from = *time + 1s;  // this local time occurs for the second time today
        }
    }
    // From one change of the clocks to the next they run evenly.
    for (Moment from = moment + 1s;;) {
        const auto offset = zone(from);
        const auto time = NextOnClock(schedule, OnClock(from, zone), last);
        if (!time) return std::nullopt;
        // Assumes that the offset still holds at the due time; the checks below find out.
        const Moment due(time->time_since_epoch() - offset);
        // Looks ahead a day at most, since over a longer stretch a change in spring and one in
        // autumn would cancel out unseen.
        const Moment soon = std::min(due, from + days(1));
        // After a change the search starts again with the new offset. In Berlin in spring, 2:30 is
        // worked out after 1:30, but the change leads on from 3:00 and gives 3:30. Without a
        // change, the search may leap to a day before `due`, where the offset is read afresh.
        if (zone(soon) != offset) from = ClockChange(from, soon, zone);
        else if (soon == due) return due;
        else from = std::max(soon, due - days(1));
    }
}

}  // namespace triggers
