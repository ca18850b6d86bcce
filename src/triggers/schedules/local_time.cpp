/*
 * Finds the moment at which clocks show a local time by probing the zone a day to either side and
 * bisecting where that time is skipped.
 */
#include "triggers/schedules/local_time.h"

#include <ctime>

namespace triggers {

using namespace std::chrono_literals;

std::chrono::seconds LocalZone(Moment moment) {
    const std::time_t time = moment.time_since_epoch().count();
    std::tm parts{};
    localtime_r(&time, &parts);
    return std::chrono::seconds(parts.tm_gmtoff);
}

Moment FirstMoment(ClockTime time, const Zone& zone) {
    // No place is further from UTC than a day, so these lie on both sides.
    const Moment near(time.time_since_epoch());
    const auto before = zone(near - 24h);
    const auto after = zone(near + 24h);
    // The earlier offset goes first, so a time that comes twice gives its earlier moment.
    if (zone(near - before) == before) return near - before;
    if (zone(near - after) == after) return near - after;
    return ClockChange(near - after, near - before, zone);
}

Moment ClockChange(Moment from, Moment to, const Zone& zone) {
    const auto old = zone(from);
    // `from` keeps the old offset, `to` another one.
    while (to - from > 1s) {
        const Moment middle = from + (to - from) / 2;
        (zone(middle) == old ? from : to) = middle;
    }
    return to;
}

}  // namespace triggers
