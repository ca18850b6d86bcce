#pragma once

#include <cstdint>

#include "base/steady_clock.h"
#include "runs/live/patience.h"
#include "runs/live/result.h"

namespace runs {

// Whether somebody waits for a run, and what is due when that takes too long. He hears one answer. Whoever has the run
// locks it, as the Ledger.
class CallerState {
public:
    enum class Is : std::uint8_t {
        Absent,  // the run was started without waiting for it
        Waiting,
        Leaving,    // he gets what the run has answered as soon as that is stored, and the run goes on
        Late,       // his timeout has expired: the run is being stopped, and then he hears so
        Elsewhere,  // this process no longer has the run, and he waits for whichever has it
        Answered,
    };

    Is Now() const { return now_; }
    bool IsWaiting() const { return now_ == Is::Waiting || now_ == Is::Leaving || now_ == Is::Late; }
    // When his usual time is over. Doesn't change after `Wait`, so it can be read without the lock. Without a caller,
    // it never comes.
    base::SteadyTime Deadline() const { return deadline_; }
    const Patience& GetPatience() const { return patience_; }

    void Wait(ResultHandler answer, base::SteadyTime since, const Patience& patience);
    // Until somebody says so, he has the time that a model needs.
    void AsksNoModel() { patience_.withModel = patience_.usual; }
    // The last step of the run is over, and its end is being saved.
    void RunEnded(base::SteadyTime moment) { ended_at_ = moment; }

    enum class Due : std::uint8_t {
        Nothing,
        Answer,   // which the run has given
        Stop,     // the run, for which he has waited for too long
        Unclear,  // what he should hear should be stored by now, and isn't: he hears what is known
    };
    // To be asked from his deadline on, again and again.
    [[nodiscard]] Due Look(base::SteadyTime now, Status run, bool has_answered);

    // Gives out his callback, to be called outside the lock; an empty one when he has heard already, or waits
    // elsewhere.
    [[nodiscard]] ResultHandler Answer() { return Take(Is::Answered); }
    [[nodiscard]] ResultHandler MoveElsewhere() { return Take(Is::Elsewhere); }

private:
    ResultHandler Take(Is next);

    Is now_ = Is::Absent;
    ResultHandler answer_;
    Patience patience_ = std::chrono::milliseconds(0);
    base::SteadyTime deadline_ = base::SteadyTime::max();
    base::SteadyTime ended_at_;
    base::SteadyTime left_at_;
};

}  // namespace runs
