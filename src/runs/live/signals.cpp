// How a run learns of what happens outside its owner: a signal is stored in the transaction of its cause, and the owner
// applies it.

#include <utility>

#include "runs/live/run_log.h"
#include "runs/saving/run_rows.h"
#include "runs/live/runs.h"
#include "runs/ownership/dispatcher.h"
#include "runs/records/open_run_rows.h"
#include "runs/ownership/waiters.h"
#include "storage/scope.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr auto kRetryPause = 250ms;
// How long the caller of a stop waits to see it applied. The signal is durable in any case.
constexpr auto kControlTimeout = 5s;

// What applying signals leaves to be done once the run's lock is released.
struct Effects {
    std::vector<std::size_t> queued;
    bool closes = false;
    bool stops = false;
};

void WakeInstance(Run& run, const RunSignal& signal, Effects& effects) {
    const auto number = run.FindInstance(signal.nodeId, signal.index, signal.loopIndex);
    if (!number) return;
    if (Instance& instance = run.At(*number); signal.kind == RunSignal::kAnswer && !instance.answered) {
        instance.triggerData = signal.data;
        instance.answered = true;
        run.Change(*number);
    }
    // An instance that is still in its step sees the wake-up when the step ends.
    if (run.Wake(*number)) effects.queued.push_back(*number);
}

void ApplyOne(Run& run, const RunSignal& signal, Effects& effects) {
    if (signal.kind == RunSignal::kWake || signal.kind == RunSignal::kAnswer) return WakeInstance(run, signal, effects);
    run.MarkDirty();
    if (signal.kind == RunSignal::kStop) {
        run.status = Status::Stopping;
        effects.stops = true;
        effects.closes |= run.CancelAll();
    } else if (signal.kind == RunSignal::kAbort) {
        WorkflowError(run.Uid(), "{}", signal.data);
        if (run.error.empty()) run.error = signal.data;
        effects.closes |= run.CancelAll();
    } else if (run.status != Status::Todo && run.status != Status::Stopping) {
        run.status = signal.kind == RunSignal::kPause ? Status::Pause : Status::Resume;
    }
}

// Decides from the instance's row and the signals that its owner has yet to apply. The run's row in `open_run` is
// locked.
Runs::Verdict Judge(storage::Connection& connection, const AppInst& row) {
    const Status status = ToStatus(row.status);
    if (status == Status::Cancel) return {Runs::Answered::Cancelled, row.nodeId + "-" + row.name};
    if (status == Status::Done || status == Status::Error || row.answered) return {Runs::Answered::Repeated};
    if (status != Status::Doing) return {Runs::Answered::NotReady};
    for (const RunSignal& unread : ReadSignals(connection, row.executionUid)) {
        if (unread.kind == RunSignal::kStop || unread.kind == RunSignal::kAbort) return {Runs::Answered::NotReady};
        if (unread.kind == RunSignal::kAnswer && unread.nodeId == row.nodeId && unread.index == row.index &&
            unread.loopIndex == row.loopIndex)
            return {Runs::Answered::Repeated};
    }
    return {Runs::Answered::Yes};
}

}  // namespace

bool Runs::Signal(storage::Connection& connection, const InstanceKey& waiting) {
    RunSignal signal = RunSignal::For(waiting, RunSignal::kWake);
    if (storage::Scope::Of(databases_.OfProject(waiting.project)) == &connection)
        return Send(connection, std::move(signal));
    // The cause is in the main database and the run in a shard.
    connection.Insert(signal);
    connection.AfterCommit([this] { dispatcher_->Poke(); });
    return true;
}

// In the run's database. False when the run has no row in `open_run`.
bool Runs::Send(storage::Connection& connection, RunSignal signal) {
    const std::optional<OpenRun> open = InsertSignal(connection, std::move(signal));
    if (open) connection.AfterCommit([this, open = *open] { dispatcher_->Notify(open); });
    return open.has_value();
}

void Runs::SendUntilDone(RunSignal signal) {
    background_.Later([this, signal = std::move(signal)] {
        try {
            databases_.OfProject(signal.project)
                .Write([&](storage::Connection& connection) { Send(connection, signal); }, kRunIsolation);
        } catch (const storage::Unavailable&) {
            background_.At(base::SteadyNow() + kRetryPause, [this, signal] { SendUntilDone(signal); });
        }
    });
}

Runs::Verdict Runs::Answer(const std::string& token, const std::string& data, const Cause& cause) {
    const std::optional<InstanceKey> key = FindWaiting(databases_, token);
    if (!key) return {Answered::NotExist};
    const auto judge = [&](storage::Connection& connection) -> Verdict {
        const bool is_open = LockOpenRun(connection, key->executionUid);
        const std::optional<AppInst> row = ReadInstance(connection, *key);
        if (!row) return {Answered::NotExist};
        Verdict verdict = Judge(connection, *row);
        if (verdict.answered != Answered::Yes) return verdict;
        if (!is_open) return {Answered::NotReady};
        Send(connection, RunSignal::For(*key, RunSignal::kAnswer, data));
        if (cause) cause(connection, *key);
        return verdict;
    };
    return databases_.OfProject(key->project).Write(judge, kRunIsolation);
}

bool Runs::StopExecution(const std::string& project, const std::string& uid) {
    return Control({.project = project, .uid = uid, .kind = std::string(RunSignal::kStop)});
}

bool Runs::SetPaused(const std::string& project, const std::string& uid, bool paused) {
    return Control(
        {.project = project, .uid = uid, .kind = std::string(paused ? RunSignal::kPause : RunSignal::kResume)});
}

// Sends a signal for the whole run; where this process can apply it, that has happened when this returns.
bool Runs::Control(RunSignal signal) {
    RunPtr run = open_.Find(signal.uid);
    if (run && run->Record().project != signal.project) return false;
    if (!run || !run->IsFast()) {
        const auto insert = [&](storage::Connection& connection) { return InsertSignal(connection, signal); };
        if (const auto open = databases_.OfProject(signal.project).Write(insert, kRunIsolation)) {
            if ((run = dispatcher_->Reach(*open))) SaveNow(run, kControlTimeout);
            return true;
        }
    }
    // It has no row in `open_run`: it lives in memory alone, here or elsewhere, or it has ended.
    if (!run) return ReadHere(signal.project, signal.uid, Detail::Record) || !AskAcceptor(signal).empty();
    Apply(run, {signal});
    SaveNow(run, kControlTimeout);
    return true;
}

void Runs::MarkStopped(const std::string& uid) {
    const RunPtr run = open_.Find(uid);
    if (!run) return;
    {
        const std::lock_guard lock(run->mutex);
        if (IsFinal(run->status)) return;
        run->status = Status::Stopping;
        run->MarkDirty();
    }
    Save(run, [this, run] { background_.Later([this, run] { AnswerCaller(*run); }); });
}

void Runs::Deliver(const RunPtr& run) {
    Apply(run, databases_.OfProject(run->Record().project).Read([&](storage::Connection& connection) {
        return ReadSignals(connection, run->Uid());
    }));
}

// Signals with a number are applied once, however often they are read. Those without come from this process's memory.
void Runs::Apply(const RunPtr& run, const std::vector<RunSignal>& signals) {
    Effects effects;
    {
        const std::lock_guard lock(run->mutex);
        if (run->IsDropped() || IsFinal(run->status)) return;
        for (const RunSignal& signal : signals)
            if (signal.number == 0 || run->TakeSignal(signal.number)) ApplyOne(*run, signal, effects);
    }
    if (effects.closes) return Close(run);
    for (const std::size_t instance : effects.queued) driver_->Post(run, instance);
    // What was queued will be saved anyway. The caller of a stopped run doesn't wait for its last steps.
    if (effects.stops) Save(run, [this, run] { background_.Later([this, run] { AnswerCaller(*run); }); });
    else if (effects.queued.empty()) Save(run);
}

void Runs::StopChild(storage::Connection& connection, const InstanceKey& parent) {
    const std::optional<SubExecution> link = ReadLink(connection, parent);
    if (!link || link->cStatus == Text(Status::Done)) return;
    // This transaction has locked the parent, and that of the child's end locks both the other way round. So the signal
    // is carried to the child later.
    RunSignal stop{.project = parent.project, .uid = link->cUid, .kind = std::string(RunSignal::kStop)};
    connection.Insert(stop);
}

// In the transaction that closes a child.
void Runs::EndLink(storage::Connection& connection, const std::string& project, const SubExecution& link, Status end) {
    // Another process may have declared a "fast" child lost, and its parent has gone on.
    if (connection.Update<SubExecution>("c_status=?, c_output=?, c_end=? where c_uid=? and c_status<>?",
                                        Text(Status::Done), link.cOutput, Text(end), link.cUid,
                                        Text(Status::Done)) == 0)
        return;
    RunSignal wake = RunSignal::For({project, link.pUid, link.pNodeId, link.pIndex, link.pLoopIndex}, RunSignal::kWake);
    if (Send(connection, wake)) return;
    // A parent on "fast" has no row.
    connection.AfterCommit([this, wake] {
        if (const RunPtr parent = open_.Find(wake.uid)) Apply(parent, {wake});
    });
}

}  // namespace runs
