#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "triggers/schedules/calendar.h"

namespace api {

// When an agent shall carry out a task, as a form or an agent's tool sends it. Times are "2030-01-01 08:00" with or
// without seconds, by the server's clock, or in the form of RFC 3339.
struct ScheduleRequest {
    std::string scheduleType;
    std::string runAt;
    std::int64_t intervalSeconds = 0;
    std::string dayTime;
    std::vector<int> weekdays;
    std::vector<int> monthDays;
    std::string startAt;
    std::string endAt;
};
BOOST_DESCRIBE_STRUCT(ScheduleRequest, (),
                      (scheduleType, runAt, intervalSeconds, dayTime, weekdays, monthDays, startAt, endAt))

// Throws Error (invalidParams) whose message is a key of the catalogues.
triggers::CalendarSpec BuildSpecFromRequest(const ScheduleRequest& request, triggers::Moment now);

}  // namespace api
