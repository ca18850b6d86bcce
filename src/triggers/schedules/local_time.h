#pragma once

#include <chrono>
#include <functional>

// Converts between local wall-clock time and absolute time. Where clocks are set forward, some of their times never
// come; where they are set back, some come twice.
namespace triggers {

using Moment = std::chrono::sys_seconds;
using ClockTime = std::chrono::local_seconds;

// How far the clocks of a place are ahead of UTC at a moment.
using Zone = std::function<std::chrono::seconds(Moment)>;

// The zone of this process, in which it also writes all its times.
std::chrono::seconds LocalZone(Moment moment);

inline ClockTime OnClock(Moment moment, const Zone& zone) {
    return ClockTime(moment.time_since_epoch() + zone(moment));
}

// The first moment at which clocks show this time; for one that they skip, the first moment after the gap.
Moment FirstMoment(ClockTime time, const Zone& zone);

// The first moment after `from` at which the zone's distance from UTC is another one. It lies no later than `to`, where
// it is known to be another one.
Moment ClockChange(Moment from, Moment to, const Zone& zone);

}  // namespace triggers
