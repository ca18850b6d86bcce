#pragma once

#include <cstdint>

#include "base/steady_clock.h"
#include "runs/records/open_run.h"

namespace runs {

// A run's row in `open_run`, as the process knows it that has the run.
struct OpenRow {
    // These three are set before the run is known to other threads.
    std::int64_t owner = 0;
    bool needsSlot = false;
    bool wasTakenUp = false;  // loaded from its rows: another process may wait for its end

    bool isRequired = false;  // while the run is open
    bool exists = false;
    std::int64_t fence = 0;
    std::int64_t appliedSignals = 0;
    std::int64_t deletedSignals = 0;
    base::SteadyTime savedAt;

    void TakeUp(const OpenRun& claimed) {
        *this = {.owner = claimed.owner,
                 .wasTakenUp = true,
                 .isRequired = isRequired,
                 .exists = true,
                 .fence = claimed.fence,
                 .appliedSignals = claimed.signals,
                 .deletedSignals = claimed.signals,
                 .savedAt = base::SteadyNow()};
    }
    // False for a signal that was applied before.
    bool TakeSignal(std::int64_t number) {
        if (number <= appliedSignals) return false;
        appliedSignals = number;
        return true;
    }
};

}  // namespace runs
