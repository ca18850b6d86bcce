/*
 * Checks both text forms of a Time, the hour that comes twice in autumn, and clocks in other
 * zones. What local time means depends on TZ, which belongs to the whole process, so the fixture
 * sets it to a zone with summer time before each of its tests and removes it afterwards. The last
 * test names its zones itself and does without the fixture.
 */
#include "base/time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "base/time_zones.h"

namespace {

using base::Time;
using std::chrono::milliseconds;

class TimeInBerlin : public testing::Test {
protected:
    void SetUp() override {
        setenv("TZ", "Europe/Berlin", 1);
        // Changing the variable alone need not reach localtime_r, so the C library is told to read
        // it again.
        tzset();
    }
    void TearDown() override {
        unsetenv("TZ");
        tzset();
    }
};

TEST_F(TimeInBerlin, IsStoredAsLocalTextWithMilliseconds) {
    // This is 08:05:07.123 UTC. The texts below show the same moment at +1, in UTC and at -04:30.
    const Time winter(milliseconds(1772438707123));
    EXPECT_EQ(base::TimeText(winter), "2026-03-02 09:05:07.123");
    EXPECT_EQ(base::Rfc3339(winter), "2026-03-02T09:05:07.123+01:00");
    EXPECT_EQ(base::ServersZone(winter), "UTC+1");
    EXPECT_EQ(base::TimeFromText("2026-03-02 09:05:07.123"), winter);
    EXPECT_EQ(base::TimeFromRfc3339("2026-03-02T08:05:07.123Z"), winter);
    EXPECT_EQ(base::TimeFromRfc3339("2026-03-02T03:35:07.123-04:30"), winter);
    EXPECT_EQ(base::TimeFromText("2026-07-02 09:05:07"), Time(milliseconds(1782975907000)));
    // The ends of what four digits of a year can hold. The first lies long before 1970, where its
    // one millisecond survives only if seconds are rounded down.
    for (const char* far : {"0001-01-01 00:00:00.001", "9999-12-31 23:59:59.999"})
        EXPECT_EQ(base::TimeText(base::TimeFromText(far)), far);
}

TEST_F(TimeInBerlin, FollowsTheClockChanges) {
    // The spring texts are an hour and a second apart but the moments only one second. In autumn
    // it's 7201 seconds, because the hour from 02:00 is shown twice. These texts themselves are
    // shown only once, so each has one right answer.
    const struct {
        const char* text;
        std::int64_t seconds;
    } cases[] = {
        {"2026-03-29 01:59:59.000", 1774745999}, {"2026-03-29 03:00:00.000", 1774746000},
        {"2026-10-25 01:59:59.000", 1792886399}, {"2026-10-25 03:00:00.000", 1792893600},
        {"2028-02-29 12:00:00.000", 1835434800},
    };
    for (const auto& [text, seconds] : cases) {
        const Time time{std::chrono::seconds(seconds)};
        EXPECT_EQ(base::TimeFromText(text), time) << text;
        EXPECT_EQ(base::TimeText(time), text);
    }
}

TEST_F(TimeInBerlin, TellsTheHoursApartThatTheClockShowsAlike) {
    const auto at = [](std::string_view text) { return base::TimeFromRfc3339(text); };
    // The first two cases have the same text, 02:30. From 02:20+02:00 on, its first moment is
    // still to come; from 02:40+02:00 on, only the second is. The last five have no twin and must
    // stay as they are, even if they lie before `since`.
    const struct {
        const char* since;
        const char* moment;
    } cases[] = {
        {"2026-10-25T02:20:00+02:00", "2026-10-25T02:30:00+02:00"},
        {"2026-10-25T02:40:00+02:00", "2026-10-25T02:30:00+01:00"},
        {"2026-10-25T02:20:00+01:00", "2026-10-25T02:30:00+01:00"},
        {"2026-10-25T01:40:00+02:00", "2026-10-25T01:50:00+02:00"},
        {"2026-10-25T02:40:00+01:00", "2026-10-25T03:10:00+01:00"},
        {"2026-10-25T05:00:00+01:00", "2026-10-25T03:10:00+01:00"},
        {"2026-03-29T01:40:00+01:00", "2026-03-29T03:10:00+02:00"},
        {"2026-03-29T05:00:00+02:00", "2026-03-29T01:50:00+01:00"},
    };
    for (const auto& [since, moment] : cases) {
        // The stored text drops the offset, so the moment read back may be the wrong one of the
        // two.
        const base::Time read = base::TimeFromText(base::TimeText(at(moment)));
        EXPECT_EQ(base::RepeatedSince(read, at(since)), at(moment)) << since << " " << moment;
        // Given the right moment at once, the answer must not change.
        EXPECT_EQ(base::RepeatedSince(at(moment), at(since)), at(moment)) << since << " " << moment;
    }
}

TEST_F(TimeInBerlin, NeverSetSurvivesBothForms) {
    EXPECT_EQ(base::TimeText({}), "");
    EXPECT_EQ(base::TimeFromText(""), Time{});
    EXPECT_EQ(base::Rfc3339({}), "0001-01-01T00:00:00Z");
    EXPECT_EQ(base::TimeFromRfc3339("0001-01-01T00:00:00Z"), Time{});
    // In turn: no date, no time, something left at the end, a month of one digit, and a day that
    // February doesn't have.
    for (const char* bad :
         {"yesterday", "2026-03-02", "2026-03-02 09:05:07x", "2026-3-2 09:05:07", "2026-02-30 09:05:07"})
        EXPECT_EQ(base::TimeFromText(bad), Time{}) << bad;
}

TEST(TimeZones, TellWhatClocksShowElsewhere) {
    // New York's clocks change on 2026-03-08, so the same UTC time shows an hour later on the 9th.
    // Kolkata's 5:30 carries the moment into the next day.
    const struct {
        const char* zone;
        const char* moment;
        const char* shown;
    } cases[] = {{"America/New_York", "2026-03-02T07:00:00Z", "2026-03-02 02:00:00"},
                 {"America/New_York", "2026-03-09T07:00:00Z", "2026-03-09 03:00:00"},
                 {"Asia/Kolkata", "2026-07-01T20:00:00Z", "2026-07-02 01:30:00"},
                 {"UTC", "2026-07-01T20:00:00Z", "2026-07-01 20:00:00"},
                 {"Nowhere/Else", "2026-07-01T20:00:00Z", ""},
                 {"../../../etc/passwd", "2026-07-01T20:00:00Z", ""},
                 {"America", "2026-07-01T20:00:00Z", ""}};
    for (const auto& [zone, text, shown] : cases) {
        const Time moment = base::TimeFromRfc3339(text);
        const auto distance = base::DistanceFromUtc(zone, moment);
        // Names that aren't zones must give no distance, shown here as "". Among them are a path
        // that leads elsewhere and "America", which is only the first part of zone names.
        EXPECT_EQ(distance ? base::SecondsTextAt(*distance, moment) : "", shown) << zone;
    }
}

}  // namespace
