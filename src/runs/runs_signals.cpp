// How a run learns of what happens outside its owner: a signal is stored in the transaction of its cause, and the owner
// applies it.

#include <utility>

#include "runs/live/run_log.h"
#include "runs/records/open_run_rows.h"
#include "runs/runs.h"
#include "runs/saving/run_rows.h"
#include "storage/scope.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// How long the caller of a stop waits to see it applied. The signal is durable in any case.
constexpr auto kControlTimeout = 5s;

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
        return sender_.Send(connection, std::move(signal)).has_value();
    // The cause is in the main database and the run in a shard.
    connection.Insert(signal);
    connection.AfterCommit([this] { dispatcher_.Poke(); });
    return true;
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
        sender_.Send(connection, RunSignal::For(*key, RunSignal::kAnswer, data));
        if (cause) cause(connection, *key);
        return verdict;
    };
    return databases_.OfProject(key->project).Write(judge, kRunIsolation);
}

bool Runs::StopExecution(const std::string& project, const std::string& uid, std::string_view reason) {
    return Control(
        {.project = project, .uid = uid, .kind = std::string(RunSignal::kStop), .data = std::string(reason)});
}

void Runs::StopExecutionsOf(const std::string& project, std::int64_t workflow_id) {
    std::vector<std::string> uids = databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select uid from open_run where workflow_id=? and project=? order by id",
                                            workflow_id, project);
    });
    // "fast" runs have no such row. Those of other processes end within a minute by themselves.
    for (const RunPtr& run : owned_.All())
        if (run->IsFast() && run->Record().workflowId == workflow_id && run->Record().project == project)
            uids.push_back(run->Uid());
    for (const std::string& uid : uids) StopExecution(project, uid);
}

bool Runs::SetPaused(const std::string& project, const std::string& uid, bool paused) {
    return Control(
        {.project = project, .uid = uid, .kind = std::string(paused ? RunSignal::kPause : RunSignal::kResume)});
}

// Sends a signal for the whole run; where this process can apply it, that has happened when this returns.
bool Runs::Control(RunSignal signal) {
    RunPtr run = owned_.Find(signal.uid);
    if (run && run->Record().project != signal.project) return false;
    if (!run || !run->IsFast()) {
        const auto insert = [&](storage::Connection& connection) { return InsertSignal(connection, signal); };
        if (const auto open = databases_.OfProject(signal.project).Write(insert, kRunIsolation)) {
            if ((run = dispatcher_.Reach(*open))) owned_.SaveNow(run, kControlTimeout);
            return true;
        }
    }
    // It has no row in `open_run`: it lives in memory alone, here or elsewhere, or it has ended.
    if (!run)
        return reader_.ReadHere(signal.project, signal.uid, Detail::Record) || !reader_.AskAcceptor(signal).empty();
    owned_.Apply(run, {signal});
    owned_.SaveNow(run, kControlTimeout);
    return true;
}

std::string Runs::AnswerQuestion(const std::string& body) {
    const auto question = json::To<RunSignal>(json::Parse(body));
    if (const auto read = reader_.Answer(question)) return *read;
    Control(question);
    const auto snapshot = reader_.ReadHere(question.project, question.uid, Detail::Record);
    return snapshot ? json::Text(json::ToValue(*snapshot)) : std::string();
}

void Runs::MarkStopped(const std::string& uid) {
    const RunPtr run = owned_.Find(uid);
    if (!run) return;
    {
        const std::lock_guard lock(run->mutex);
        if (IsFinal(run->status)) return;
        run->status = Status::Stopping;
        run->MarkDirty();
    }
    owned_.SaveAndAnswer(run);
}

void Runs::StopChild(storage::Connection& connection, const InstanceKey& parent) {
    const std::optional<SubExecution> link = ReadLink(connection, parent);
    if (!link || link->cStatus == Text(Status::Done)) return;
    // This transaction has locked the parent, and that of the child's end locks both the other way round. So the signal
    // is carried to the child later.
    RunSignal stop{.project = parent.project, .uid = link->cUid, .kind = std::string(RunSignal::kStop)};
    connection.Insert(stop);
}

}  // namespace runs
