#include "runs/live/caller_state.h"

#include <utility>

namespace runs {
namespace {

// The extra time that a caller waits for the final save of a run that has ended within its timeout.
constexpr std::chrono::seconds kLastSaveGrace{10};

}  // namespace

void CallerState::Wait(ResultHandler answer, base::SteadyTime deadline) {
    now_ = Is::Waiting;
    answer_ = std::move(answer);
    deadline_ = deadline;
}

CallerState::Due CallerState::Look(base::SteadyTime now, Status run) {
    if (!IsWaiting() || now < deadline_) return Due::Nothing;
    const bool has_ended = IsFinal(run);
    if (!has_ended && run != Status::Stopping) {
        now_ = Is::Late;
        return Due::Stop;
    }
    return now < (has_ended ? ended_at_ : deadline_) + kLastSaveGrace ? Due::Nothing : Due::Unclear;
}

ResultHandler CallerState::Take(Is next) {
    if (!IsWaiting()) return {};
    now_ = next;
    return std::exchange(answer_, nullptr);
}

}  // namespace runs
