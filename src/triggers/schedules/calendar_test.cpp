/*
 * Tests the calendar from three sides. A table lists due times around month ends, windows and
 * changes of the clock; a random test checks that the answer doesn't depend on the moment of
 * asking; the rest covers refused input and the sentences that describe a schedule. Times are
 * compared as local text, so a case reads as the clock on the wall would show it.
 */
#include "triggers/schedules/calendar.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "accounts/test_accounts.h"
#include "base/time.h"
#include "config/catalogues.h"
#include "triggers/schedules/calendar_words.h"
#include "triggers/schedules/test_zones.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using std::chrono::local_days;
using Kind = CalendarSpec::Kind;

// Local times as people write them: "2025-03-30 03:00".
std::string Shown(Moment moment, const Zone& zone) {
    // Seconds are dropped, and a local time that comes twice looks the same both times.
    const ClockTime time = OnClock(moment, zone);
    const auto date = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day day(date);
    const std::chrono::hh_mm_ss clock(time - date);
    return fmt::format("{}-{:02}-{:02} {:02}:{:02}", int(day.year()), unsigned(day.month()), unsigned(day.day()),
                       clock.hours().count(), clock.minutes().count());
}

// For kinds that go by the time of day. Intervals are made by Every, with an anchor that keeps the
// results independent of the moment asked for.
CalendarSpec At(Kind kind, int hour, int minute, std::vector<int> weekdays = {}, std::vector<int> month_days = {}) {
    return {.kind = kind, .hour = hour, .minute = minute, .weekdays = weekdays, .monthDays = month_days};
}
CalendarSpec Every(std::chrono::seconds interval, Moment anchor) {
    return {.kind = Kind::Interval, .interval = interval, .anchor = anchor};
}

TEST(Calendar, FallsDue) {
    const Zone berlin = TestZones()[0];
    const Zone apia = TestZones()[3];
    // A clock time on a day of that zone, midnight unless told otherwise.
    const auto in = [](const Zone& zone, auto day, std::chrono::seconds time = 0s) {
        return FirstMoment(local_days(day) + time, zone);
    };
    const auto within = [](CalendarSpec spec, std::optional<Moment> start, std::optional<Moment> end) {
        spec.startAt = start;
        spec.endAt = end;
        return spec;
    };
    // The midnights that begin the day before each change of the clock in Berlin. Adding 24 hours
    // gives the midnight at which the day of the change begins, and hours added beyond the change
    // no longer match the clock: `autumn` plus 26 and plus 27 hours are both shown as 02:00.
    const auto spring = in(berlin, 2025y / 3 / 29);
    const auto autumn = in(berlin, 2025y / 10 / 25);
    const auto may = in(berlin, 2025y / 5 / 1, 9h);  // a Thursday
    const CalendarSpec nine = At(Kind::Daily, 9, 0);
    // The number of `times` is also how many are asked for. A "never" at the end stands for a due
    // time that must not be found, so a schedule that ends is asked for one more than it has.
    const struct {
        std::string what;
        CalendarSpec spec;
        Moment after;
        std::vector<std::string> times;
        Zone zone = TestZones()[0];
    } cases[] = {
        {"a moment before", nine, may - 1s, {"2025-05-01 09:00", "2025-05-02 09:00"}},
        {"at that moment", nine, may, {"2025-05-02 09:00", "2025-05-03 09:00"}},
        {"on weekends",
         At(Kind::Daily, 9, 0, {6, 7}),
         may,
         {"2025-05-03 09:00", "2025-05-04 09:00", "2025-05-10 09:00"}},
        {"a week later", At(Kind::Weekly, 9, 0, {4}), may, {"2025-05-08 09:00"}},
        {"the 31st",
         At(Kind::Monthly, 0, 0, {}, {31}),
         in(berlin, 2025y / 2 / 1),
         {"2025-03-31 00:00", "2025-05-31 00:00"}},
        {"the last day",
         At(Kind::Monthly, 0, 0, {}, {-1}),
         in(berlin, 2024y / 2 / 1),
         {"2024-02-29 00:00", "2024-03-31 00:00"}},
        {"the same day twice",
         At(Kind::Monthly, 8, 5, {}, {30, -1}),
         in(berlin, 2025y / 4 / 29),
         {"2025-04-30 08:05", "2025-05-30 08:05"}},
        {"once", {.kind = Kind::Once, .runAt = may}, may - 1s, {"2025-05-01 09:00", "never"}},
        {"an hour", Every(1h, may + 15min), may + 105min, {"2025-05-01 11:15", "2025-05-01 12:15"}},
        {"an interval that will begin",
         within(Every(1h, may), may + 150min, {}),
         may,
         {"2025-05-01 11:30", "2025-05-01 12:30"}},
        {"from the start to the end",
         within(nine, may + 24h, may + 48h),
         may - 1s,
         {"2025-05-02 09:00", "2025-05-03 09:00", "never"}},
        {"a start on another day",
         within(At(Kind::Monthly, 9, 0, {}, {1}), may + 1s, {}),
         may - 1s,
         {"2025-06-01 09:00"}},
        {"a time that is skipped",
         At(Kind::Daily, 2, 30),
         spring,
         {"2025-03-29 02:30", "2025-03-30 03:00", "2025-03-31 02:30"}},
        {"a time that comes twice",
         At(Kind::Daily, 2, 30),
         autumn,
         {"2025-10-25 02:30", "2025-10-26 02:30", "2025-10-27 02:30"}},
        {"its second time", At(Kind::Daily, 2, 30), autumn + 27h, {"2025-10-27 02:30"}},
        {"hours that are skipped", Every(1h, spring), spring + 24h, {"2025-03-30 01:00", "2025-03-30 03:00"}},
        {"hours that come twice",
         Every(1h, autumn),
         autumn + 25h,
         {"2025-10-26 02:00", "2025-10-26 02:00", "2025-10-26 03:00"}},
        {"a day that is left out", nine, in(apia, 2025y / 12 / 29, 9h), {"2025-12-31 00:00", "2025-12-31 09:00"}, apia},
    };
    for (const auto& each : cases) {
        std::vector<std::string> times;
        // "once" expects two entries, so two are asked for, one is found and "never" fills the
        // gap.
        for (const Moment due : Upcoming(each.spec, each.after, int(each.times.size()), each.zone))
            times.push_back(Shown(due, each.zone));
        // Added a single time, however many are missing.
        if (times.size() < each.times.size()) times.push_back("never");
        EXPECT_EQ(times, each.times) << each.what;
    }
}

// Whenever one asks, the answer is the first due time after that moment, and each day has at most one.
TEST(Calendar, DueTimesDontDependOnWhenOneAsks) {
    // The seed is fixed, so that a failure can be repeated.
    std::mt19937 random(5);
    for (const TestZone& zone : TestZones())
        for (int round = 0; round < 60; ++round) {
            const CalendarSpec spec = At(Kind::Daily, random() % 24, random() % 60);
            // 380 daily times from the last day of 2024 reach into January 2026. So each round
            // passes through the whole of 2025, with the changes of the clock in it.
            const Moment start = std::chrono::sys_days(2024y / 12 / 31);
            const auto times = Upcoming(spec, start, 380, zone);
            // Stops here if the search gave up early, as the loop below would then check less than
            // it should.
            ASSERT_EQ(times.size(), 380u);
            for (std::size_t at = 1; at < times.size(); ++at) {
                const auto gap = times[at] - times[at - 1];
                ASSERT_GT(gap, 0s);
                // Usually 24 hours, give or take a change of the clock. Even a day that is left
                // out makes no gap of 48 hours, because its time falls due at the midnight after
                // it: 09:00 on the 29th, then 00:00 and 09:00 on the 31st.
                ASSERT_LE(gap, 26h) << zone.name << " " << Shown(times[at], zone);
                // From the earlier due time itself up to a second before the later one. The check
                // above that the gap is positive also keeps the remainder from a division by zero.
                const Moment between = times[at - 1] + std::chrono::seconds(random() % gap.count());
                ASSERT_EQ(Next(spec, between, zone), times[at]) << zone.name << " " << Shown(times[at], zone);
            }
        }
}

TEST(Calendar, RefusesWhatIsNever) {
    // The message of the refusal, or an empty text when the time of day is accepted.
    const auto day_time = [](const char* text) {
        return accounts::FailureOf([&] {
            CalendarSpec spec;
            ParseDayTime(text, spec);
        });
    };
    // Single digits and spaces around the whole are fine.
    for (const char* text : {"9:5", "09:05", " 23:59 ", "0:0"}) EXPECT_EQ(day_time(text), "") << text;
    // Refused for different reasons: an hour or minute out of range, no colon, something after the
    // minute, nothing at all, a minus sign, and a space inside.
    for (const char* text : {"24:00", "9", "9:60", "09:05:00", "", ":", "-1:00", "9: 5"})
        EXPECT_NE(day_time(text), "") << text;
    // The second 31 goes, and -1 is sorted behind it although it is the smallest number.
    EXPECT_EQ(NormalizeMonthDays({31, -1, 5, 31}), (std::vector{5, 31, -1}));
    EXPECT_THROW(NormalizeMonthDays({0}), base::Error);
    EXPECT_THROW(NormalizeWeekdays({8}), base::Error);
    EXPECT_EQ(ParseKind(" Weekly "), Kind::Weekly);
    EXPECT_THROW(ParseKind("hourly"), base::Error);
}

TEST(Calendar, IsToldInWords) {
    // The expected sentences come from the texts in the catalogues, so whoever rewords one there
    // has to change it here too.
    const config::Catalogues catalogues;
    // The intervals show the choice of unit: 2 hours and 2 minutes divide evenly, while 90 seconds
    // is no whole number of minutes and stays in seconds.
    const struct {
        CalendarSpec spec;
        std::string lang;
        std::string words;
    } cases[] = {
        {At(Kind::Weekly, 9, 5, {1, 3}), "en", "Every Monday, Wednesday at 09:05"},
        {At(Kind::Monthly, 18, 0, {}, {1, -1}), "en", "Monthly on day 1, last day at 18:00"},
        {At(Kind::Daily, 7, 30, {6}), "en", "Every day at 07:30 (Saturday)"},
        {At(Kind::Weekly, 9, 5, {1, 3}), "zhCn", "每周一、周三 09:05"},
        {Every(2h, {}), "en", "Every 2 hour(s)"},
        {Every(2min, {}), "en", "Every 2 minute(s)"},
        {Every(90s, {}), "de", "Alle 90 Sekunde(n)"},
        {{.kind = Kind::Once,
          .runAt = std::chrono::floor<std::chrono::seconds>(base::TimeFromText("2030-01-02 08:00:00"))},
         "en",
         "Once at 2030-01-02 08:00"},
    };
    for (const auto& each : cases) EXPECT_EQ(Describe(each.spec, catalogues, each.lang), each.words);
}

}  // namespace
}  // namespace triggers
