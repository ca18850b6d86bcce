#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "runs/live/run.h"
#include "runs/records/run_signal.h"

namespace runs {

// What a run's signals leave to be done once its lock is released.
struct SignalEffects {
    std::vector<std::size_t> queued;  // instances that can run now
    bool closes = false;              // its last open instance was cancelled
    bool stops = false;               // its caller needn't wait any longer
};

// Changes the run, which the caller has locked, as the signals say. Those with a number are applied once, however often
// they are read; those without come from this process's memory. Nothing when the run has ended or was dropped.
std::optional<SignalEffects> ApplySignals(Run& run, std::span<const RunSignal> signals);

}  // namespace runs
