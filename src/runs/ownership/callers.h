#pragma once

#include <atomic>
#include <optional>

#include "base/workers.h"
#include "runs/ownership/owned_runs.h"
#include "runs/ownership/waiters.h"

namespace runs {

// Sees to it that whoever has started a run of this process and waits for it hears something in time: what it has
// answered, of the timeout that stops it, that its end can't be stored, or that the server ends first.
class Callers {
public:
    Callers(OwnedRuns& owned, Waiters& waiters, SignalSender& sender, Background& background)
        : owned_(owned), waiters_(waiters), sender_(sender), background_(background) {}

    void Start();
    void Stop() { look_.reset(); }

    // For a run whose caller waits, and that has taken its first steps.
    void Watch(const RunPtr& run);
    // Whoever waits for a run that outlasts the server soon hears what becomes of it, and so does whoever starts one
    // from now on.
    void AnswerBeforeEnd();

private:
    void LookAtAll();
    void Look(const RunPtr& run);
    void AnswerNow(const RunPtr& run);
    void AnswerOnceSaved(const RunPtr& run, const Result& result);

    OwnedRuns& owned_;
    Waiters& waiters_;
    SignalSender& sender_;
    Background& background_;
    std::atomic<bool> server_ends_ = false;
    std::optional<base::PeriodicTask> look_;
};

}  // namespace runs
