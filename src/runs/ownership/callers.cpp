#include "runs/ownership/callers.h"

#include "runs/live/run_log.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// When the server ends: so long runs may still end, and after that be stored, before their callers are answered.
constexpr auto kLastSteps = 300ms;
constexpr auto kLastSave = 1s;

}  // namespace

void Callers::Start() {
    look_.emplace("answer callers of unsaved runs", 1s, [this](std::stop_token) { LookAtAll(); });
}

void Callers::Watch(const RunPtr& run) {
    // Most runs have ended with their first steps: those need no timer of their own.
    std::unique_lock lock(run->mutex);
    const bool goes_on = !IsFinal(run->status);
    const base::SteadyTime deadline = run->caller.Deadline();
    lock.unlock();
    if (!goes_on) return;
    owned_.At(run, deadline, [this](const RunPtr& late) {
        if (!waiters_.AsksModel(*late)) {
            const std::lock_guard changing(late->mutex);
            late->caller.AsksNoModel();
        }
        Look(late);
    });
    if (server_ends_) AnswerNow(run);
}

// The timer of a run calls once, and one that has ended has none.
void Callers::LookAtAll() {
    const base::SteadyTime now = base::SteadyNow();
    for (const RunPtr& run : owned_.All())
        if (run->caller.Deadline() < now) Look(run);
}

// The caller hears of the timeout once the stop is durable, since he may try again then.
void Callers::Look(const RunPtr& run) {
    std::unique_lock lock(run->mutex);
    const CallerState::Due due = run->caller.Look(base::SteadyNow(), run->status, run->hasAnswered);
    const bool has_ended = IsFinal(run->status);
    if (due == CallerState::Due::Nothing) return;
    const Result answer = due == CallerState::Due::Answer ? run->CurrentResult() : Result();
    lock.unlock();
    if (due == CallerState::Due::Answer) return AnswerOnceSaved(run, answer);
    const RunSignal stop{.project = run->Record().project,
                         .uid = run->Uid(),
                         .kind = std::string(RunSignal::kStop),
                         .data = std::string(RunSignal::kCallerLeft)};
    if (due == CallerState::Due::Stop) {
        WorkflowWarn(run->Uid(), "takes too long for its caller, stop it");
        return owned_.Apply(run, {stop});
    }
    if (run->IsFast()) return waiters_.Answer(*run);
    Waiters::AnswerCaller(*run, Result::Unclear(run->Uid()));
    // Another process may have taken the run over while this one was frozen.
    if (!has_ended) sender_.SendUntilDone(stop);
}

void Callers::AnswerBeforeEnd() {
    server_ends_ = true;
    waiters_.LimitWaits(kLastSteps);
    background_.At(base::SteadyNow() + kLastSteps, [this] {
        background_.Later([this] {
            for (const RunPtr& run : owned_.All()) AnswerNow(run);
        });
    });
}

void Callers::AnswerNow(const RunPtr& run) {
    std::unique_lock lock(run->mutex);
    if (!run->caller.IsWaiting()) return;
    const bool has_ended = IsFinal(run->status);
    const Result result = run->hasAnswered ? run->CurrentResult() : Result::GoesOn(run->Uid());
    lock.unlock();
    // One on "fast" ends here and now, so that nothing more comes of it after its caller has heard so.
    if (run->IsFast()) return has_ended ? waiters_.Answer(*run) : owned_.Drop(run);
    owned_.At(run, base::SteadyNow() + kLastSave,
              [](const RunPtr& unsaved) { Waiters::AnswerCaller(*unsaved, Result::Unclear(unsaved->Uid())); });
    AnswerOnceSaved(run, result);
}

void Callers::AnswerOnceSaved(const RunPtr& run, const Result& result) {
    owned_.Save(run,
                [this, run, result] { background_.Later([run, result] { Waiters::AnswerCaller(*run, result); }); });
}

}  // namespace runs
