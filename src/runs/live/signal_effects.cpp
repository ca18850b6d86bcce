/*
 * Applies a batch of signals to a locked run in the order given, and collects what the caller has
 * to do afterwards. Wakes and answers concern one instance; the other kinds change the run's
 * status or error, or cancel its instances.
 */
#include "runs/live/signal_effects.h"

#include "runs/live/run_log.h"

namespace runs {
namespace {

void WakeInstance(Run& run, const RunSignal& signal, SignalEffects& effects) {
    const auto number = run.FindInstance(signal.nodeId, signal.index, signal.loopIndex);
    if (!number) return;
    // The first answer wins: a later one leaves the stored data alone, but still wakes the
    // instance.
    if (Instance& instance = run.At(*number); signal.kind == RunSignal::kAnswer && !instance.answered) {
        instance.triggerData = signal.data;
        instance.answered = true;
        run.Change(*number);
    }
    // An instance that is still in its step sees the wake-up when the step ends.
    if (run.Wake(*number)) effects.queued.push_back(*number);
}

void ApplyOne(Run& run, const RunSignal& signal, SignalEffects& effects) {
    if (signal.kind == RunSignal::kWake || signal.kind == RunSignal::kAnswer) return WakeInstance(run, signal, effects);
    run.MarkDirty();
    // Once the run has answered, a caller who leaves no longer stops it. Any other stop still
    // does.
    if (signal.kind == RunSignal::kStop && signal.data == RunSignal::kCallerLeft && run.hasAnswered) return;
    if (signal.kind == RunSignal::kStop) {
        run.status = Status::Stopping;
        if (!signal.data.empty()) run.error = signal.data;
        effects.stops = true;
        // CancelAll may return true for one signal and false for the next of the batch; `|=` keeps
        // the true.
        effects.closes |= run.CancelAll();
    } else if (signal.kind == RunSignal::kAbort) {
        WorkflowError(run.Uid(), "{}", signal.data);
        // An abort keeps an error that is already set, while a stop with data replaces it. So a
        // stop with "x" and an abort with "y" leave "x" in either order.
        if (run.error.empty()) run.error = signal.data;
        effects.closes |= run.CancelAll();
    } else if (run.status != Status::Todo && run.status != Status::Stopping) {
        run.status = signal.kind == RunSignal::kPause ? Status::Pause : Status::Resume;
    }
}

}  // namespace

std::optional<SignalEffects> ApplySignals(Run& run, std::span<const RunSignal> signals) {
    // Checked once for the whole batch. No value means that nothing was applied, unlike empty
    // effects, which leave the caller nothing to queue, close or answer.
    if (run.IsDropped() || IsFinal(run.status)) return std::nullopt;
    SignalEffects effects;
    for (const RunSignal& signal : signals)
        if (signal.number == 0 || run.openRow.TakeSignal(signal.number)) ApplyOne(run, signal, effects);
    return effects;
}

}  // namespace runs
