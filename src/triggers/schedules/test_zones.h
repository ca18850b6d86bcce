#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "triggers/schedules/local_time.h"

namespace triggers {

inline constexpr auto kUtc = [](Moment) { return std::chrono::seconds(0); };

// Clocks that are ahead of UTC by `start`, and from each moment on by what stands beside it.
struct TestZone {
    struct Change {
        Moment from;
        std::chrono::seconds ahead;
    };
    std::string name;
    std::chrono::seconds start;
    std::vector<Change> changes;

    std::chrono::seconds operator()(Moment moment) const {
        std::chrono::seconds ahead = start;
        for (const Change& change : changes)
            if (moment >= change.from) ahead = change.ahead;
        return ahead;
    }
};

// 2025 in places whose clocks change in different ways.
inline const std::vector<TestZone>& TestZones() {
    using namespace std::chrono_literals;
    using std::chrono::sys_days;
    static const std::vector<TestZone> zones{
        {"Berlin", 1h, {{sys_days(2025y / 3 / 30) + 1h, 2h}, {sys_days(2025y / 10 / 26) + 1h, 1h}}},
        {"Santiago, at midnight", -3h, {{sys_days(2025y / 4 / 6) + 3h, -4h}, {sys_days(2025y / 9 / 7) + 4h, -3h}}},
        {"Lord Howe, by half an hour",
         11h,
         {{sys_days(2025y / 4 / 5) + 15h, 10h + 30min}, {sys_days(2025y / 10 / 4) + 15h + 30min, 11h}}},
        {"Apia, where a day was left out", -10h, {{sys_days(2025y / 12 / 30) + 10h, 14h}}},
    };
    return zones;
}

}  // namespace triggers
