/*
 * Carries a run in memory through its waits, signals, saves and end. Signals and timers change the
 * run under its own lock, and what follows from the change, such as posting to the driver, saving
 * or closing, happens after that lock is released. An end goes through Close, which collects the
 * last writes, and then Closed, which removes the run from memory and answers its caller once
 * these writes are done. Drop is the other way out: it discards the unsaved state and leaves the
 * run to another owner.
 */
#include "runs/ownership/owned_runs.h"

#include <utility>

#include "runs/live/run_log.h"
#include "runs/live/signal_effects.h"
#include "runs/records/open_run_rows.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// How long an ended run that left no row can still be looked up.
constexpr auto kEndedRunTtl = 30s;
constexpr std::size_t kMaxUnsaved = 10'000;

// False only for a "fast" run that is no test and whose workflow has `storeInDb` off.
bool LeavesRow(const Run& run) { return !run.IsFast() || run.IsTest() || run.Definition().Document().storeInDb; }

}  // namespace

OwnedRuns::OwnedRuns(storage::Databases& databases, state::Bundle& state, Background& background, SignalSender& sender,
                     Waiters& waiters)
    : databases_(databases),
      state_(state),
      background_(background),
      sender_(sender),
      waiters_(waiters),
      uids_(state.membership->Self().nodeNumber),
      writer_(databases, uids_, background_, observers_,
              {.mustClose = [this](const RunPtr& run) { Close(run); },
               .fenced = [this](const RunPtr& run) { Drop(run); },
               .signalled = [this](const RunPtr& run, const auto& signals) { Apply(run, signals); }}) {}

// The stop source ends the waits in SaveNow, while RequestStop reaches the steps of each run. A
// run that is added after this loop isn't told to stop.
void OwnedRuns::Interrupt() {
    interrupted_.request_stop();
    for (const RunPtr& run : All()) {
        const std::lock_guard lock(run->mutex);
        run->RequestStop();
    }
}

void OwnedRuns::End() {
    writer_.WaitForSaves();
    for (const RunPtr& run : All()) {
        // Declared before the guard, so that the callbacks are destroyed after the lock is
        // released.
        SaveState::Callbacks discarded;
        const std::lock_guard lock(run->mutex);
        discarded = run->Drop();
    }
}

void OwnedRuns::ForgetEnded() { in_memory_.Forget(base::Now() - kEndedRunTtl); }

bool OwnedRuns::SaveNow(const RunPtr& run, std::chrono::milliseconds timeout) {
    return writer_.SaveNow(run, interrupted_.get_token(), timeout);
}

// The owner in the row alone isn't enough: without a fresh lease, other processes may already
// count this one as dead and take its runs.
bool OwnedRuns::IsSafelyOwned(const Run& run) const {
    return run.IsFast() || (state_.membership->HasFreshLease() && run.openRow.owner == state_.membership->Id());
}

void OwnedRuns::At(const RunPtr& run, base::SteadyTime moment, std::function<void(const RunPtr&)> call) {
    // The timer holds only a weak pointer, so a long wait doesn't keep a forgotten run in memory.
    // The call itself is handed on to the background, off the timer's own callback.
    const auto timer = background_.At(moment, [this, weak = std::weak_ptr(run), call = std::move(call)] {
        if (const RunPtr alive = weak.lock()) background_.Later([alive, call] { call(alive); });
    });
    std::unique_lock lock(run->mutex);
    // Forget empties `timers` under the same lock. Either the timer is listed here in time for
    // Forget to cancel it, or the list is gone and it is cancelled below.
    if (run->timers) return run->timers->push_back(timer);
    lock.unlock();
    background_.Cancel(timer);
}

void OwnedRuns::WakeAt(const RunPtr& run, std::size_t instance, const DueTime& due) {
    At(run, due.steady, [this, instance, due](const RunPtr& waiting) {
        std::unique_lock lock(waiting->mutex);
        // The instance may have been woken since and may now wait for something else. If it was to
        // wake at 10 s and now waits until 60 s, the timer for 10 s finds another time and does
        // nothing.
        const bool waits_for_it = waiting->At(instance).until.steady == due.steady;
        lock.unlock();
        if (waits_for_it) Wake(waiting, instance);
    });
}

void OwnedRuns::PostAt(const RunPtr& run, std::size_t instance, base::SteadyTime moment) {
    At(run, moment, [this, instance](const RunPtr& queued) { driver_->Post(queued, instance); });
}

void OwnedRuns::AbortAt(const RunPtr& run, base::SteadyTime moment, std::string_view reason) {
    At(run, moment, [this, reason](const RunPtr& late) {
        Apply(late, {{.kind = std::string(RunSignal::kAbort), .data = std::string(reason)}});
    });
}

void OwnedRuns::Wake(const RunPtr& run, std::size_t instance) {
    {
        const std::lock_guard lock(run->mutex);
        // False means that there is nothing to post, so the instance isn't queued a second time.
        if (!run->Wake(instance)) return;
    }
    driver_->Post(run, instance);
}

void OwnedRuns::NodeRan(Run& run, const Instance& instance) {
    observers_.Notify(run, [&](Observer& observer) { observer.NodeRan(run, instance); });
}

void OwnedRuns::Apply(const RunPtr& run, const std::vector<RunSignal>& signals) {
    std::unique_lock lock(run->mutex);
    // The effects are only collected under the lock. Close takes the same lock, so they are
    // carried out after it is released.
    const std::optional<SignalEffects> effects = ApplySignals(*run, signals);
    lock.unlock();
    if (!effects) return;
    if (effects->closes) return Close(run);
    for (const std::size_t instance : effects->queued) driver_->Post(run, instance);
    // What was queued will be saved anyway. The caller of a stopped run doesn't wait for its last steps.
    if (effects->stops) SaveAndAnswer(run);
    else if (effects->queued.empty()) Save(run);
}

void OwnedRuns::SaveAndAnswer(const RunPtr& run) {
    // The answer is passed to the background because a save's callback must not block.
    Save(run, [this, run] { background_.Later([this, run] { waiters_.Answer(*run); }); });
}

void OwnedRuns::ApplyStored(const RunPtr& run) {
    Apply(run, databases_.OfProject(run->Record().project).Read([&](storage::Connection& connection) {
        return ReadSignals(connection, run->Uid());
    }));
}

void OwnedRuns::Close(const RunPtr& run) {
    bool leaves_nothing = false;
    {
        const std::lock_guard lock(run->mutex);
        // A dropped run belongs to another owner, so it must not be ended from here.
        if (run->IsDropped()) return;
        run->endAt = base::Now();
        run->caller.RunEnded(base::SteadyNow());
        if (run->startAt == base::Time{}) run->startAt = run->endAt;
        // A stop that was asked for wins over an error: a run in `Stopping` ends as `Stop` even if
        // `error` is set.
        if (run->status == Status::Stopping) run->status = Status::Stop;
        else run->status = run->error.empty() ? Status::Done : Status::Error;
        if (LeavesRow(*run)) run->PersistAtEnd();
        if (run->link)
            run->AddClosingWrite([this, link = *run->link](storage::Connection& connection, const Execution& record) {
                SubExecution ended = link;
                ended.cOutput = record.workflowOutput;
                EndLink(connection, record.project, ended, ToStatus(record.status));
            });
        observers_.Notify(*run, [&](Observer& observer) {
            if (ClosingWrite write = observer.Closing(*run)) run->AddClosingWrite(std::move(write));
        });
        // Read after the link and the observers have added their writes. Even a "fast" run without
        // a row of its own has to be saved if one of them has something to write.
        leaves_nothing = !run->HasUnsaved();
    }
    if (leaves_nothing) return Closed(run);
    // The caller of a "fast" run doesn't wait for its row, unless the database has fallen far behind.
    if (run->IsFast() && writer_.CountSaves() < kMaxUnsaved) waiters_.Answer(*run);
    Save(run, [this, run] { Closed(run); });
}

void OwnedRuns::Closed(const RunPtr& run) {
    if (!run->IsFast())
        WorkflowInfo(run->Uid(), "ended: {}, {} ms", Text(run->status), (run->endAt - run->startAt).count());
    // A waiting caller has received the result; otherwise somebody may ask for it a moment later. An agent asks for the
    // steps that have failed, too.
    const bool has_heard_all = run->caller.Now() != CallerState::Is::Absent && run->Record().agentDepth == 0;
    // For example, a "fast" run without a row is removed at once if its caller waits and
    // `agentDepth` is 0. At depth 1, or with no caller, it stays available for about 30 seconds,
    // or less if many others end.
    Forget(run, !LeavesRow(*run) && !has_heard_all);
    observers_.Notify(*run, [&](Observer& observer) { observer.Closed(*run); });
    waiters_.Answer(*run);
    if (run->openRow.wasTakenUp) waiters_.Announce(run->Uid());
}

void OwnedRuns::EndLink(storage::Connection& connection, const std::string& project, const SubExecution& link,
                        Status end) {
    // Another process may have declared a "fast" child lost, and its parent has gone on.
    if (connection.Update<SubExecution>("c_status=?, c_output=?, c_end=? where c_uid=? and c_status<>?",
                                        Text(Status::Done), link.cOutput, Text(end), link.cUid,
                                        Text(Status::Done)) == 0)
        return;
    // Reached only by the one transaction that changed the link to done, so a child's end wakes
    // its parent once.
    RunSignal wake = RunSignal::For({project, link.pUid, link.pNodeId, link.pIndex, link.pLoopIndex}, RunSignal::kWake);
    if (sender_.Send(connection, wake)) return;
    // A parent on "fast" has no row.
    connection.AfterCommit([this, wake] {
        // Applied after the commit, so that the parent can read the child's output when it goes
        // on. If the parent has left memory, nobody is left to wake.
        if (const RunPtr parent = Find(wake.uid)) Apply(parent, {wake});
    });
}

void OwnedRuns::Drop(const RunPtr& run) {
    SaveState::Callbacks discarded;
    std::unique_lock lock(run->mutex);
    // Taken out under the lock but destroyed at the end of the function, when the lock is free
    // again.
    discarded = run->Drop();
    const bool has_rows = run->isStored;
    lock.unlock();
    Forget(run);
    // A stored run can go on in another process, so its caller follows it there. One without rows
    // is lost with this memory, so the caller is told that it was cut off.
    if (has_rows) waiters_.FollowElsewhere(*run);
    else Waiters::AnswerCaller(*run, Result::CutOff(run->Uid()));
}

void OwnedRuns::Forget(const RunPtr& run, bool keep_a_while) {
    in_memory_.Remove(*run, keep_a_while);
    std::unique_lock lock(run->mutex);
    // An empty optional, unlike an empty list, tells At that the run has left and that new timers
    // must be cancelled.
    const auto timers = std::exchange(run->timers, std::nullopt);
    lock.unlock();
    if (timers)
        for (const Timers::Id& timer : *timers) background_.Cancel(timer);
}

}  // namespace runs
