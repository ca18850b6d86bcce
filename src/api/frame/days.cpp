/*
 * Turns a request for figures into a list of dates, from a known number of days or else from two
 * given dates.
 */
#include "api/frame/days.h"

#include "runs/history/date_range.h"

namespace api {

std::vector<std::string> DatesOf(const DaysRequest& request) {
    // "30" starts at DateDaysAgo(30), and an empty range means 7. Any other text, such as "45",
    // falls through to startAt and endAt.
    for (const int days : {7, 30, 60, 90, 180})
        if (request.dateRange == std::to_string(days) || (days == 7 && request.dateRange.empty()))
            return runs::GetDateRange(runs::DateDaysAgo(days), runs::DateDaysAgo(0));
    return runs::GetDateRange(request.startAt, request.endAt);
}

}  // namespace api
