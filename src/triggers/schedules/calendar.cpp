/*
 * Works out when a schedule falls due. Next finds a candidate by the kind of schedule, then
 * applies the start and the end; Upcoming repeats this from each time it found. Days are chosen on
 * the zone's clock and only then turned into moments, so that changes of the clock are dealt with
 * in one place. The parsing functions refuse bad input by throwing, while the search answers with
 * nothing.
 */
#include "triggers/schedules/calendar.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <set>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/text/values.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using std::chrono::days;
using std::chrono::local_days;
using std::chrono::year_month;
using std::chrono::year_month_day;
using Kind = CalendarSpec::Kind;

constexpr auto kMinInterval = 60s;
constexpr auto kMaxInterval = std::chrono::years(100);
constexpr int kLastDay = -1;
constexpr int kMaxMonths = 60;  // that are searched for a day like the 30th of February

// Each Kind needs its line here, because NameOf uses what it finds without a check.
constexpr std::pair<Kind, std::string_view> kKinds[] = {{Kind::Once, "once"},
                                                        {Kind::Interval, "interval"},
                                                        {Kind::Daily, "daily"},
                                                        {Kind::Weekly, "weekly"},
                                                        {Kind::Monthly, "monthly"}};

// The whole text must be a number from 0 to `max`. Spaces and a plus sign are refused, as
// from_chars doesn't skip them, and so is a number too large for an int.
std::optional<int> ParseNumber(std::string_view text, int max) {
    int value = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), value);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size() || value < 0 || value > max) return {};
    return value;
}

// That day's due time, if it comes after `moment`.
std::optional<Moment> DueOn(const CalendarSpec& spec, local_days day, Moment moment, const Zone& zone) {
    // Where the clock leaves this time out, the moment can lie on a later date than `day`: for a
    // day that is left out altogether it is the midnight after it.
    const Moment due = FirstMoment(day + std::chrono::hours(spec.hour) + std::chrono::minutes(spec.minute), zone);
    return due > moment ? std::optional(due) : std::nullopt;
}

std::optional<Moment> NextDay(const CalendarSpec& spec, Moment moment, const Zone& zone) {
    // The date in that zone, which may differ from the one in UTC. Today is tried first, since its
    // time may be still to come.
    const auto today = std::chrono::floor<days>(OnClock(moment, zone));
    // A week later is the same day of the week, whose time has passed today.
    for (local_days day = today; day <= today + days(7); day += days(1)) {
        const int weekday = static_cast<int>(std::chrono::weekday(day).iso_encoding());
        // An empty list lets each day pass, which is how "daily" works without weekdays.
        if (!spec.weekdays.empty() && std::ranges::find(spec.weekdays, weekday) == spec.weekdays.end()) continue;
        if (const auto due = DueOn(spec, day, moment, zone)) return due;
    }
    return std::nullopt;
}

// The set merges days that meet: in April, 30 and the last day are one date. Dates that the month
// doesn't have, such as 31 April, drop out.
std::set<local_days> DaysIn(year_month month, const std::vector<int>& wanted) {
    std::set<local_days> found;
    const std::chrono::year_month_day_last last = month / std::chrono::last;
    for (const int day : wanted) {
        const year_month_day date = day == kLastDay ? year_month_day(last) : month / day;
        if (date.ok()) found.insert(local_days(date));
    }
    return found;
}

// Begins with the current month, whose past days DueOn turns down. For the 31st, asked on 31 March
// after the due time, April gives nothing and 31 May is the answer.
std::optional<Moment> NextInMonth(const CalendarSpec& spec, Moment moment, const Zone& zone) {
    const year_month_day today(std::chrono::floor<days>(OnClock(moment, zone)));
    year_month month = today.year() / today.month();
    for (int count = 0; count < kMaxMonths; ++count, month += std::chrono::months(1))
        for (const local_days day : DaysIn(month, spec.monthDays))
            if (const auto due = DueOn(spec, day, moment, zone)) return due;
    return std::nullopt;
}

std::optional<Moment> NextInterval(const CalendarSpec& spec, Moment moment) {
    // Keeps zero out of the division below and huge values out of the sum, also for a spec that
    // was never validated.
    if (spec.interval < kMinInterval || spec.interval > kMaxInterval) return std::nullopt;
    // With neither start nor anchor, intervals count from the moment of asking, so the answer
    // moves along with the question.
    const Moment base = spec.startAt.value_or(spec.anchor.value_or(moment));
    if (base > moment) return base;
    // Hourly from 09:15, asked at 10:45: 90 minutes hold one whole interval, plus one makes two,
    // so 11:15. Asked exactly at a due time, it gives the one after.
    return base + ((moment - base) / spec.interval + 1) * spec.interval;
}

// Leaves the end to Next. Of the start only intervals take notice, as they count from it.
std::optional<Moment> NextInAnyWindow(const CalendarSpec& spec, Moment moment, const Zone& zone) {
    switch (spec.kind) {
        case Kind::Once: return spec.runAt && *spec.runAt > moment ? spec.runAt : std::nullopt;
        case Kind::Interval: return NextInterval(spec, moment);
        case Kind::Daily:
        case Kind::Weekly: return NextDay(spec, moment, zone);
        case Kind::Monthly: return NextInMonth(spec, moment, zone);
    }
    return std::nullopt;
}

// One invalid day refuses the whole list, with `refusal` as the message.
std::vector<int> Sorted(std::vector<int> days, const std::function<bool(int)>& is_valid, const char* refusal) {
    if (!std::ranges::all_of(days, is_valid)) base::ThrowInvalid(refusal);
    // The last day of the month comes last.
    std::ranges::sort(days, {}, [](int day) { return day == kLastDay ? 32 : day; });
    // Only equal neighbours are removed, so the sorting has to come first.
    days.erase(std::ranges::unique(days).begin(), days.end());
    return days;
}

}  // namespace

Kind ParseKind(std::string_view text) {
    const std::string wanted = base::Lower(base::Trim(text));
    for (const auto& [kind, name] : kKinds)
        if (name == wanted) return kind;
    base::ThrowInvalid("schedule_unsupported_type");
}

std::string_view NameOf(Kind kind) {
    return std::ranges::find(kKinds, kind, &std::pair<Kind, std::string_view>::first)->second;
}

void ParseDayTime(std::string_view text, CalendarSpec& spec) {
    text = base::Trim(text);
    const auto colon = text.find(':');
    const auto hour = ParseNumber(text.substr(0, colon), 23);
    // Without a colon the text before it is the whole text, so "9" would pass as an hour; the
    // missing minute refuses it.
    const auto minute = colon == text.npos ? std::nullopt : ParseNumber(text.substr(colon + 1), 59);
    if (!hour || !minute) base::ThrowInvalid("schedule_invalid_day_time");
    // `spec` is changed only when both parts are valid.
    spec.hour = *hour;
    spec.minute = *minute;
}

std::vector<int> NormalizeWeekdays(std::vector<int> days) {
    return Sorted(
        std::move(days), [](int day) { return day >= 1 && day <= 7; }, "schedule_invalid_weekday");
}

std::vector<int> NormalizeMonthDays(std::vector<int> days) {
    return Sorted(
        std::move(days), [](int day) { return (day >= 1 && day <= 31) || day == kLastDay; },
        "schedule_invalid_month_day");
}

// Looks only at whether days were given. Their range is the business of the Normalize functions.
void Validate(const CalendarSpec& spec) {
    if (spec.startAt && spec.endAt && *spec.endAt <= *spec.startAt) base::ThrowInvalid("schedule_end_before_start");
    if (spec.kind == Kind::Once && !spec.runAt) base::ThrowInvalid("schedule_run_at_required");
    if (spec.kind == Kind::Interval && spec.interval < kMinInterval) base::ThrowInvalid("schedule_interval_too_short");
    if (spec.kind == Kind::Weekly && spec.weekdays.empty()) base::ThrowInvalid("schedule_weekday_required");
    if (spec.kind == Kind::Monthly && spec.monthDays.empty()) base::ThrowInvalid("schedule_month_day_required");
}

std::optional<Moment> Next(const CalendarSpec& spec, Moment moment, const Zone& zone) {
    auto next = NextInAnyWindow(spec, moment, zone);
    // Due times lie strictly after the moment asked for, so a second is taken off to let one count
    // that falls exactly on the start. Daily at 09:00 with a start on 2 May 09:00, asked on 1 May:
    // the first answer is before the start, the second is 2 May 09:00.
    if (next && spec.startAt && *next < *spec.startAt) next = NextInAnyWindow(spec, *spec.startAt - 1s, zone);
    // A due time exactly at the end still counts.
    return next && spec.endAt && *next > *spec.endAt ? std::nullopt : next;
}

// Each time found is strictly later than the one before, so none repeats. The list is shorter than
// `count` when the schedule runs out.
std::vector<Moment> Upcoming(const CalendarSpec& spec, Moment moment, int count, const Zone& zone) {
    std::vector<Moment> times;
    while (std::ssize(times) < count) {
        const auto next = Next(spec, times.empty() ? moment : times.back(), zone);
        if (!next) break;
        times.push_back(*next);
    }
    return times;
}

}  // namespace triggers
