#pragma once

#include <functional>
#include <optional>

#include "runs/live/background.h"
#include "runs/records/open_run.h"
#include "runs/records/run_signal.h"
#include "storage/database.h"

namespace runs {

// Stores signals for runs, whichever process owns them, and sees to it that the owner looks at them soon.
class SignalSender {
public:
    SignalSender(storage::Databases& databases, Background& background)
        : databases_(databases), background_(background) {}

    // `notify` is called with the row of a run for which a signal was committed. It must not block.
    void SetNotify(std::function<void(const OpenRun&)> notify) { notify_ = std::move(notify); }

    // Within a transaction in the run's database. Returns the run's row in `open_run`, if it has one.
    std::optional<OpenRun> Send(storage::Connection& connection, RunSignal signal);
    // In a transaction of its own, in the background, again and again while the database is unreachable.
    // `hear` is called after the first try: with the row of the run if the signal is stored for an open one. `done` is
    // called once that is certain, after whatever number of tries.
    void SendUntilDone(RunSignal signal, std::function<void(const std::optional<OpenRun>& told)> hear = {},
                       std::function<void()> done = {});

private:
    storage::Databases& databases_;
    Background& background_;
    std::function<void(const OpenRun&)> notify_;
};

}  // namespace runs
