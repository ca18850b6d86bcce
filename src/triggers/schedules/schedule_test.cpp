/*
 * Checks due times and refusals against tables, and due times also against a second calculation.
 * DueTimesAfter chains calls of NextDue, and Shown turns their results into local text to compare.
 * For the scan, MakeField writes random fields both as text and as lists of values: the parser
 * gets the text, while the expected answer comes from the lists. Days with a clock change and the
 * zone of the process have tests of their own.
 */
#include "triggers/schedules/schedule.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "accounts/test_accounts.h"
#include "triggers/schedules/crontab.h"
#include "triggers/schedules/test_zones.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using std::chrono::local_days;
using std::chrono::sys_days;

// Local times as people write them: "2025-03-30 03:00:00".
std::string Shown(std::optional<Moment> moment, const Zone& zone) {
    if (!moment) return "never";
    const ClockTime time = OnClock(*moment, zone);
    const auto date = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day day(date);
    const std::chrono::hh_mm_ss clock(time - date);
    // The text leaves out the offset, so both moments of a repeated hour look alike. A test that
    // must tell them apart has to compare moments.
    return fmt::format("{}-{:02}-{:02} {:02}:{:02}:{:02}", int(day.year()), unsigned(day.month()), unsigned(day.day()),
                       clock.hours().count(), clock.minutes().count(), clock.seconds().count());
}

std::vector<std::string> DueTimesAfter(const std::string& expression, Moment moment, const Zone& zone, int count) {
    const Schedule schedule = ParseSchedule(expression);
    std::vector<std::string> times;
    for (int at = 0; at < count; ++at) {
        const auto due = NextDue(schedule, moment, zone);
        times.push_back(Shown(due, zone));
        // The list ends with "never" and may then be shorter than `count`.
        if (!due) break;
        // NextDue looks strictly after the moment it gets, so a due time can serve as the next
        // start without coming back.
        moment = *due;
    }
    return times;
}

// The start is itself a midnight that "@yearly" and "@hourly" allow. Their first expected times
// are later ones, which also shows that the starting moment is left out.
TEST(Schedule, FallsDue) {
    const Moment start = sys_days(2025y / 1 / 1);  // a Wednesday
    // With both day fields set, "13 * 5" gives the Fridays 3 and 10 January and also Monday the
    // 13th. With "?" as day of month only the Fridays remain.
    const struct {
        std::string expression;
        std::vector<std::string> times;
    } cases[] = {
        {"*/10 * * * * *", {"2025-01-01 00:00:10", "2025-01-01 00:00:20"}},
        {"5/20 0 0 * * *",
         {"2025-01-01 00:00:05", "2025-01-01 00:00:25", "2025-01-01 00:00:45", "2025-01-02 00:00:05"}},
        {"0 */3 * * * *", {"2025-01-01 00:03:00", "2025-01-01 00:06:00"}},
        {"0 0 22 * * *", {"2025-01-01 22:00:00", "2025-01-02 22:00:00"}},
        {"1 2 3 4 5", {"2025-05-04 03:02:01", "2026-05-04 03:02:01"}},
        {"0 0 0 13 * 5", {"2025-01-03 00:00:00", "2025-01-10 00:00:00", "2025-01-13 00:00:00"}},
        {"0 0 0 ? * 5", {"2025-01-03 00:00:00", "2025-01-10 00:00:00", "2025-01-17 00:00:00"}},
        {"0 0 0 13 * *", {"2025-01-13 00:00:00", "2025-02-13 00:00:00"}},
        {"0 0 0 * * MON-fri", {"2025-01-02 00:00:00", "2025-01-03 00:00:00", "2025-01-06 00:00:00"}},
        {"0 0 0 1 jan-mar *", {"2025-02-01 00:00:00", "2025-03-01 00:00:00", "2026-01-01 00:00:00"}},
        {"0 0 0 29 2 *", {"2028-02-29 00:00:00"}},
        {"0 0 0 30 2 *", {"never"}},
        {"* *-5 * * * *", {"2025-01-01 00:00:01"}},
        {"@weekly", {"2025-01-05 00:00:00", "2025-01-12 00:00:00"}},
        {"@yearly", {"2026-01-01 00:00:00"}},
        {"@hourly", {"2025-01-01 01:00:00", "2025-01-01 02:00:00"}},
    };
    // The length of the expected list decides how many due times are asked for.
    for (const auto& one : cases)
        EXPECT_EQ(DueTimesAfter(one.expression, start, kUtc, int(one.times.size())), one.times) << one.expression;
}

// In Berlin the clocks go from 2:00 to 3:00 on 30 March 2025, and from 3:00 back to 2:00 on 26
// October. Both changes come at 1:00 UTC.
TEST(Schedule, ComesOnceOnDaysWithAClockChange) {
    const Zone berlin = TestZones()[0];
    const Moment spring = sys_days(2025y / 3 / 29) + 12h;
    const Moment autumn = sys_days(2025y / 10 / 25) + 12h;
    using Times = std::vector<std::string>;
    // The skipped 2:30 is made up for at the end of the gap, and the day after has its usual time
    // again.
    EXPECT_EQ(DueTimesAfter("0 30 2 * * *", spring, berlin, 2), (Times{"2025-03-30 03:00:00", "2025-03-31 02:30:00"}));
    EXPECT_EQ(DueTimesAfter("0 30 2 * * *", autumn, berlin, 2), (Times{"2025-10-26 02:30:00", "2025-10-27 02:30:00"}));
    // Pins down which 2:30 is meant: 0:30 UTC is the first one, still in summer time. The text
    // above would be the same for the second.
    EXPECT_EQ(NextDue(ParseSchedule("0 30 2 * * *"), autumn, berlin), sys_days(2025y / 10 / 26) + 30min);
    // Hours that pass: 2:30 doesn't come in spring, and comes twice in autumn.
    EXPECT_EQ(DueTimesAfter("0 30 * * * *", spring + 12h + 30min, berlin, 2),
              (Times{"2025-03-30 03:30:00", "2025-03-30 04:30:00"}));
    // Starts at midnight UTC, which is 2:00 in summer time, so both 2:30s still lie ahead, at 0:30
    // and 1:30 UTC.
    EXPECT_EQ(DueTimesAfter("0 30 * * * *", autumn + 12h, berlin, 3),
              (Times{"2025-10-26 02:30:00", "2025-10-26 02:30:00", "2025-10-26 03:30:00"}));
}

// A field as a text and as the list of its values.
struct RandomField {
    std::string text;
    std::vector<bool> allowed;
    bool open = false;   // written with "*"
    bool steps = false;  // written with a step
};

// Draws one of six ways to write a field. Text and list are made side by side from the same
// numbers, without the parser, so a mistake there can't hide in the expected values.
RandomField MakeField(std::mt19937& random, int first, int last) {
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    // Indexed by the value itself, so 64 entries hold minute 59 as well as day 31, and the places
    // below `first` stay false.
    RandomField field{.allowed = std::vector<bool>(64)};
    const int from = pick(first, last);
    // Drawn from `from` upwards, because a range that runs backwards is refused.
    const int to = pick(from, last);
    // May be larger than the range, which then leaves just its first value.
    const int step = pick(2, 12);
    const auto allow = [&](int begin, int end, int by) {
        for (int value = begin; value <= end; value += by) field.allowed[std::size_t(value)] = true;
    };
    switch (pick(0, 5)) {
        case 0:
            allow(from, from, 1);
            field.text = std::to_string(from);
            break;
        case 1:
            allow(from, to, 1);
            field.text = fmt::format("{}-{}", from, to);
            break;
        case 2:
            allow(from, from, 1);
            allow(to, to, 1);
            // The larger value comes first, so the order in a list is shown not to matter. Both
            // may also be equal, as in "5,5".
            field.text = fmt::format("{},{}", to, from);
            break;
        case 3:
            allow(from, to, step);
            field.steps = true;
            field.text = fmt::format("{}-{}/{}", from, to, step);
            break;
        case 4:
            allow(first, last, step);
            field.open = field.steps = true;
            field.text = fmt::format("*/{}", step);
            break;
        default:
            allow(first, last, 1);
            field.open = true;
            field.text = "*";
    }
    return field;
}

// Goes through a year minute by minute, reading the local time.
TEST(Schedule, AgreesWithAMinuteByMinuteScan) {
    // A fixed seed gives the same expressions on each run with the same standard library.
    std::mt19937 random(5);
    const Moment begin = sys_days(2025y / 1 / 1);
    const Moment end = sys_days(2026y / 1 / 1);
    for (int round = 0; round < 60; ++round) {
        // Takes the zones in turn, so the rounds are spread evenly over them.
        const TestZone& zone = TestZones()[std::size_t(round) % TestZones().size()];
        const RandomField minute = MakeField(random, 0, 59);
        const RandomField hour = MakeField(random, 0, 23);
        const RandomField day = MakeField(random, 1, 31);
        const RandomField month = MakeField(random, 1, 12);
        const RandomField week = MakeField(random, 0, 6);
        // With the second fixed at 0, a scan in steps of a minute meets the due times, given
        // offsets of whole minutes.
        const std::string text =
            fmt::format("0 {} {} {} {} {}", minute.text, hour.text, day.text, month.text, week.text);
        SCOPED_TRACE(text + " in " + zone.name);

        // States the rule for days once more from the lists: if either field is open both must
        // match, otherwise one is enough.
        const auto matches = [&](ClockTime time) {
            const auto date = std::chrono::floor<std::chrono::days>(time);
            const std::chrono::year_month_day parts(date);
            const std::chrono::hh_mm_ss clock(time - date);
            const bool of_month = day.allowed[unsigned(parts.day())];
            const bool of_week = week.allowed[std::chrono::weekday(date).c_encoding()];
            return minute.allowed[std::size_t(clock.minutes().count())] &&
                   hour.allowed[std::size_t(clock.hours().count())] && month.allowed[unsigned(parts.month())] &&
                   (day.open || week.open ? of_month && of_week : of_month || of_week);
        };
        // Repeats the parser's rule for hours that pass. The count below adds a plain "0-23",
        // which has neither star nor step.
        bool hours_pass = hour.open || hour.steps;
        if (std::count(hour.allowed.begin(), hour.allowed.end(), true) == 24) hours_pass = true;

        const Schedule schedule = ParseSchedule(text);
        auto next = NextDue(schedule, begin, zone);
        // Moves forward only. After a gap in spring, the loop below checks the skipped minutes
        // together, and one match makes the current moment due. In the repeated hour in autumn the
        // clock isn't past `latest`, so nothing falls due again.
        ClockTime latest = OnClock(begin, zone);  // that anybody has seen
        for (Moment now = begin + 1min; now < end; now += 1min) {
            const ClockTime time = OnClock(now, zone);
            bool due = false;
            // Here just the time on the clock now counts, so a repeated hour matches twice and a
            // skipped one not at all.
            if (hours_pass) due = matches(time);
            else
                for (; latest < time; latest += 1min) due = due || matches(latest + 1min);
            // Fails both ways: when NextDue passes over a due minute, and when it names one that
            // isn't due. An empty `next` equals no moment, so then no minute may be due.
            ASSERT_EQ(due, next == now) << Shown(now, zone) << ", next is " << Shown(next, zone);
            if (due) next = NextDue(schedule, now, zone);
        }
    }
}

TEST(Schedule, UsesTheZoneOfTheProcess) {
    const char* before = std::getenv("TZ");
    // Copied, since setenv may invalidate the text that getenv points to.
    const std::string old = before ? before : "";
    setenv("TZ", "Europe/Berlin", 1);
    // localtime_r need not look at TZ again by itself, so each change of the variable is followed
    // by tzset.
    tzset();
    // A whole year in steps of half an hour covers both offsets and both changes between them.
    for (Moment now = sys_days(2025y / 1 / 1); now < sys_days(2026y / 1 / 1); now += 30min)
        EXPECT_EQ(LocalZone(now), TestZones()[0](now));
    // Puts the variable back, or removes it if there was none, so that later tests in this process
    // keep their zone.
    before ? setenv("TZ", old.c_str(), 1) : unsetenv("TZ");
    tzset();
}

// What follows the code.
template <class Call>
std::string RefusalOf(Call call) {
    const std::string failure = accounts::FailureOf(call);
    // Cuts by length without comparing the code. A text shorter than that becomes "", where substr
    // would throw for a start beyond the end.
    return failure.substr(std::min(failure.size(), std::string("requestError.invalidParams: ").size()));
}

TEST(Schedule, NamesMistakes) {
    const std::pair<const char*, const char*> cases[] = {
        {"@never", "Unrecognized descriptor: @never"},
        {"", "Expected 5 or 6 fields, found 0: "},
        {"* * * *", "Expected 5 or 6 fields, found 4: * * * *"},
        {"1/2/3 * * * * *", "Too many slashes: 1/2/3"},
        {"1-2-3 * * * * *", "Too many hyphens: 1-2-3"},
        {"x * * * * *", "Failed to parse int from x: invalid syntax"},
        {"99999999999 * * * * *", "Failed to parse int from 99999999999: value out of range"},
        {"*/-1 * * * * *", "Negative number (-1) not allowed: -1"},
        {"*/0 * * * * *", "Step must be at least 1: */0"},
        {"* * * 0 * *", "Beginning of range (0) below minimum (1): 0"},
        {"0 0 0 * * 7", "End of range (7) above maximum (6): 7"},
        {"30-10 * * * * *", "Beginning of range (30) beyond end of range (10): 30-10"},
    };
    for (const auto& [expression, refusal] : cases)
        EXPECT_EQ(RefusalOf([&] { ParseSchedule(expression); }), refusal) << expression;
}

// CheckCrontab is stricter than ParseSchedule, which takes "mon", "?" and "00". Of five fields the
// first is the minute here, so "60 * * * *" names the minute. An empty refusal stands for an
// expression that passes.
TEST(Crontab, NamesTheFieldWithTheMistake) {
    const std::pair<const char*, const char*> cases[] = {
        {"*/5 * * * *", ""},
        {" 0  */5 * * * *\t", ""},
        {"0,30-40/5 0-23 1,31 12 0-6", ""},
        {"0 0 0 * * 7", "weekday field(7) invalid"},
        {"60 * * * *", "minute field(60) invalid"},
        {"00 12 * * *", "minute field(00) invalid"},
        {"60 0 12 * * *", "second field(60) invalid"},
        {"0 24 * * *", "hour field(24) invalid"},
        {"* * * 13 *", "month field(13) invalid"},
        {"* * * * mon", "weekday field(mon) invalid"},
        {"0 0 0 ? * *", "monthday field(?) invalid"},
        {"*/0 * * * *", "minute field(*/0) invalid"},
        {"30-10 * * * *", "Beginning of range (30) beyond end of range (10): 30-10"},
        {"", "Expected 5/6 fields(second minute hour day month week), found 0: "},
        {"0 0 0 1 1 * 2026", "Expected 5/6 fields(second minute hour day month week), found 7: 0 0 0 1 1 * 2026"},
    };
    for (const auto& [expression, refusal] : cases)
        EXPECT_EQ(RefusalOf([&] { CheckCrontab(expression); }), refusal) << expression;
}

}  // namespace
}  // namespace triggers
