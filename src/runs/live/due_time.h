#pragma once

#include <algorithm>

#include "base/steady_clock.h"
#include "base/time.h"

namespace runs {

// When a node instance's wait ends. Somebody may set the machine's clock meanwhile, so the process goes by the steady
// one; the time by the machine's clock is for the rows, which outlast it.
struct DueTime {
    base::Time time;  // Time{} for none
    base::SteadyTime steady;

    static DueTime At(base::Time time) {
        return time == base::Time{} ? DueTime{} : DueTime{time, base::SteadyNow() + (time - base::Now())};
    }

    bool IsSet() const { return time != base::Time{}; }
    bool HasCome() const { return IsSet() && steady <= base::SteadyNow(); }
    bool operator==(const DueTime&) const = default;
    // By the machine's clock as it goes now: earlier than `time` if that was set back.
    base::Time ByClock() const {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(steady - base::SteadyNow());
        return std::min(time, base::Now() + left);
    }
};

}  // namespace runs
