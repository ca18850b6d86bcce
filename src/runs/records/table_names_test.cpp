/*
 * Checks the table names on both sides of a week's boundary and without splitting.
 */
#include "runs/records/table_names.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

namespace {

// The reverse of reading a uid's time: milliseconds since the uid epoch, above 22 low bits left at
// zero.
std::string UidAt(std::int64_t seconds) { return std::to_string((seconds * 1000 - 1672502400000) << 22); }

TEST(TableNames, FollowTheLocalIsoWeekOfTheRun) {
    // The weeks depend on the zone: 1735488000 is Sunday 16:00 in UTC but already Monday 00:00
    // here, and so the next week.
    setenv("TZ", "Asia/Shanghai", 1);
    tzset();
    const runs::TableNames split(true);
    const struct {
        std::string uid;
        const char* week;
    } cases[] = {
        {"159269466932342791", "202411"},
        {UidAt(1735488000), "202501"},  // Monday 2024-12-30 00:00
        {UidAt(1735487999), "202452"},
        {UidAt(1767000000), "202601"},  // 2025-12-29
        {"0", "202252"},
        {"no uid", "202252"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(split.GetExecutionTableByUid(one.uid), std::string("execution_") + one.week);
        EXPECT_EQ(split.GetAppInstTableByUid(one.uid), std::string("app_inst_") + one.week);
    }
    const runs::TableNames whole(false);
    EXPECT_EQ(whole.GetExecutionTableByUid(cases[0].uid), "execution");
    EXPECT_EQ(whole.GetAppInstTableByUid(cases[0].uid), "app_inst");
    // The zone belongs to the whole process, so later tests would inherit it.
    unsetenv("TZ");
    tzset();
}

}  // namespace
