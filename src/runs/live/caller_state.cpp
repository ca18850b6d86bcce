/*
 * Follows one caller from Wait until Take hands out his callback, which leaves an empty one
 * behind, so that he can't be called twice. In between, Look compares the time with his deadlines
 * and moves him to Leaving or Late.
 */
#include "runs/live/caller_state.h"

#include <utility>

namespace runs {
namespace {

// The extra time that a caller waits for the save of what he is to hear.
constexpr std::chrono::seconds kLastSaveGrace{10};

}  // namespace

void CallerState::Wait(ResultHandler answer, base::SteadyTime since, const Patience& patience) {
    now_ = Is::Waiting;
    answer_ = std::move(answer);
    patience_ = patience;
    deadline_ = since + patience.usual;
}

CallerState::Due CallerState::Look(base::SteadyTime now, Status run, bool has_answered) {
    if (!IsWaiting() || now < deadline_) return Due::Nothing;
    const base::SteadyTime last_deadline = deadline_ + (patience_.withModel - patience_.usual);
    const bool has_ended = IsFinal(run);
    if (!has_ended && run != Status::Stopping && now_ != Is::Leaving) {
        if (has_answered) {
            now_ = Is::Leaving;
            left_at_ = now;
            return Due::Answer;
        }
        if (now < last_deadline) return Due::Nothing;
        now_ = Is::Late;
        return Due::Stop;
    }
    // The grace of 10 s begins with the event he waits for: a run that ended at 4 s is unclear
    // from 14 s on, one stopped at a last deadline of 5 s from 15 s on.
    const base::SteadyTime since = has_ended ? ended_at_ : now_ == Is::Leaving ? left_at_ : last_deadline;
    return now < since + kLastSaveGrace ? Due::Nothing : Due::Unclear;
}

ResultHandler CallerState::Take(Is next) {
    if (!IsWaiting()) return {};
    now_ = next;
    return std::exchange(answer_, nullptr);
}

}  // namespace runs
