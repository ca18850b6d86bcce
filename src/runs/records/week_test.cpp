/*
 * Checks how weeks are derived from uids, moved by whole weeks and parsed, under fixed time zones.
 */
#include "runs/records/week.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

namespace runs {
namespace {

std::string UidAt(std::int64_t seconds) { return std::to_string((seconds * 1000 - 1672502400000) << 22); }

class WeekTest : public testing::Test {
protected:
    static void SetZone(const char* zone) {
        setenv("TZ", zone, 1);
        tzset();
    }
    // Runs after a failed assertion too, so no zone leaks into the next test.
    void TearDown() override {
        unsetenv("TZ");
        tzset();
    }
};

TEST_F(WeekTest, FollowsTheLocalIsoWeekOfTheRun) {
    SetZone("Asia/Shanghai");
    const struct {
        std::string uid;
        const char* suffix;
    } cases[] = {
        {"159269466932342791", "_202411"},
        {UidAt(1735488000), "_202501"},  // Monday 2024-12-30 00:00
        {UidAt(1735487999), "_202452"},
        {UidAt(1767000000), "_202601"},  // 2025-12-29
        {"0", "_202252"},
        {"no uid", "_202252"},
    };
    for (const auto& one : cases) EXPECT_EQ(Week::OfRun(one.uid).Suffix(), one.suffix);
    EXPECT_EQ(Week().Suffix(), "");
}

TEST_F(WeekTest, NeighboursCrossTheYearAndAChangeOfTheClocks) {
    // This zone changes its clocks. Going back 168 hours from Sunday 2025-10-26 23:30 would land
    // on Monday the 20th at 00:30, still in week 43; by the calendar it is Sunday the 19th, in
    // week 42. In March the same mistake would give week 12 in place of 13.
    SetZone("Europe/Berlin");
    const struct {
        const char* moment;
        int later;
        const char* week;
    } cases[] = {
        {"2027-01-04 12:00:00", -1, "202653"},
        {"2026-12-31 12:00:00", 1, "202701"},
        {"2025-10-26 23:30:00", -1, "202542"},  // the end of a week of 169 hours
        {"2025-03-31 00:30:00", -1, "202513"},  // just after one of 167
    };
    for (const auto& one : cases) EXPECT_EQ(Week::Of(base::TimeFromText(one.moment), one.later).Text(), one.week);
}

TEST_F(WeekTest, OnlySixDigitsNameOne) {
    EXPECT_EQ(Week::Parse("202501").value().Text(), "202501");
    // Covers wrong lengths, numbers below the lower bound, and texts of the right length in which
    // the digits end early or never begin.
    for (const char* text : {"", "20250", "2025011", "-20250", "000000", "2025`;", "summar"})
        EXPECT_FALSE(Week::Parse(text)) << text;
}

}  // namespace
}  // namespace runs
