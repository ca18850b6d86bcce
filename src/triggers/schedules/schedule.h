#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "triggers/schedules/local_time.h"

namespace triggers {

// A parsed cron expression: second, minute, hour, day of month, month, day of week. Bit n of a set allows the value n.
struct Schedule {
    std::uint64_t second = 0;
    std::uint64_t minute = 0;
    std::uint64_t hour = 0;
    std::uint64_t day = 0;
    std::uint64_t month = 0;
    std::uint64_t week = 0;  // 0 is Sunday
    // True for every hour or a step in the hours: these count elapsed hours. Other hours are times of day, and each is
    // due once a day, whatever daylight saving does.
    bool hoursPass = false;
};

// Takes five or six fields ("30 0 8 * * mon-fri"; the sixth is "*" when missing), or a word like "@daily". Throws Error
// (invalidParams) that names the mistake.
Schedule ParseSchedule(std::string_view expression);

// The first due time after `moment`, or none within about five years.
std::optional<Moment> NextDue(const Schedule& schedule, Moment moment, const Zone& zone);

}  // namespace triggers
