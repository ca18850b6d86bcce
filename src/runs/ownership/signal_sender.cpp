/*
 * Stores a signal through InsertSignal and, when the run has a row in open_run, calls notify_ with
 * that row once the transaction has committed. SendUntilDone wraps Send in a background write and
 * repeats it after a pause while the storage is unavailable.
 */
#include "runs/ownership/signal_sender.h"

#include <utility>

#include "runs/records/open_run_rows.h"
#include "runs/saving/run_writer.h"

namespace runs {
namespace {

constexpr std::chrono::milliseconds kRetryPause{250};

}  // namespace

std::optional<OpenRun> SignalSender::Send(storage::Connection& connection, RunSignal signal) {
    std::optional<OpenRun> open = InsertSignal(connection, std::move(signal));
    if (open) connection.AfterCommit([this, open = *open] { notify_(open); });
    return open;
}

void SignalSender::SendUntilDone(RunSignal signal, std::function<void(const std::optional<OpenRun>&)> hear,
                                 std::function<void()> done) {
    background_.Later([this, signal = std::move(signal), hear = std::move(hear), done = std::move(done)] {
        std::optional<OpenRun> told;
        try {
            told = databases_.OfProject(signal.project)
                       .Write([&](storage::Connection& connection) { return Send(connection, signal); }, kRunIsolation);
            if (done) done();
        } catch (const storage::Unavailable&) {
            // The retry gets an empty hear, because the first try calls it below, with nothing in
            // told after a failure; done travels on until a write succeeds.
            background_.At(base::SteadyNow() + kRetryPause, [this, signal, done] { SendUntilDone(signal, {}, done); });
        }
        if (hear) hear(told);
    });
}

}  // namespace runs
