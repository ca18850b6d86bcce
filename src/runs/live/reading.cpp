// How a run is read, wherever it lives: in this process's memory, in its rows, or in the memory of another process.

#include <algorithm>
#include <future>

#include "runs/live/document.h"
#include "runs/live/run_rows.h"
#include "runs/live/runs.h"
#include "runs/ownership/waiters.h"
#include "runs/records/open_run.h"
#include "state/asks.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr auto kReadTimeout = 5s;

// A question to the process that has a "fast" run is a signal, or one of these in its place.
constexpr std::string_view kReadRecord = "record";
constexpr std::string_view kReadDocument = "document";

Snapshot SnapshotOf(Run& run, Runs::Detail detail) {
    const std::lock_guard lock(run.mutex);
    Snapshot snapshot{.execution = run.CurrentRecord()};
    snapshot.execution.apps.clear();
    if (detail == Runs::Detail::Document) snapshot.document = Document(run);
    return snapshot;
}

// The database has refused what the run brought, so its rows say something else.
bool HasGivenUp(const Run& run) {
    const std::lock_guard lock(run.mutex);
    return run.HasGivenUp();
}

}  // namespace

std::optional<Snapshot> Runs::GetExecutionById(const std::string& project, const std::string& uid, Detail detail) {
    if (auto snapshot = ReadHere(project, uid, detail)) return snapshot;
    const std::string_view kind = detail == Detail::Document ? kReadDocument : kReadRecord;
    return AskAcceptor({.project = project, .uid = uid, .kind = std::string(kind)});
}

std::optional<Snapshot> Runs::ReadHere(const std::string& project, const std::string& uid, Detail detail) {
    if (const RunPtr run = open_.Find(uid)) {
        if (run->Record().project != project) return std::nullopt;
        Snapshot snapshot = SnapshotOf(*run, detail);
        // What a reader sees must be durable: it may call a callback's address at once, on any process.
        if (run->IsFast() || (SaveNow(run, kReadTimeout) && !HasGivenUp(*run))) return snapshot;
    }
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> std::optional<Snapshot> {
        std::optional<Execution> execution = ReadExecution(connection, project, uid);
        if (!execution) return std::nullopt;
        if (detail == Detail::Document)
            return SnapshotOf(*ReadRun(connection, *std::move(execution), definitions_), detail);
        execution->apps.clear();
        return Snapshot{.execution = *std::move(execution)};
    });
}

std::int64_t Runs::CountUnclaimed(const std::string& project, std::int64_t workflow_id) {
    if (state_.membership->IsAlone()) return 0;
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Count<OpenRun>("where owner=0 and needs_slot=? and workflow_id=?", true, workflow_id);
    });
}

RunPtr Runs::Load(const std::string& project, const std::string& uid) {
    if (RunPtr run = open_.Find(uid)) return run->Record().project == project ? run : nullptr;
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> RunPtr {
        std::optional<Execution> execution = ReadExecution(connection, project, uid);
        return execution ? ReadRun(connection, *std::move(execution), definitions_) : nullptr;
    });
}

// A run without rows lives in the process that accepted it, which its uid names.
std::optional<Snapshot> Runs::AskAcceptor(const RunSignal& question) {
    const std::optional<int> node = base::NodeNumberOfUid(question.uid);
    if (!node || *node == state_.membership->Self().nodeNumber) return std::nullopt;
    const std::vector<state::Member> members = state_.membership->Living();
    const auto acceptor = std::ranges::find(members, *node, &state::Member::nodeNumber);
    if (acceptor == members.end()) return std::nullopt;

    const auto answered = std::make_shared<std::promise<std::string>>();
    std::future<std::string> future = answered->get_future();
    state_.asks->Ask(acceptor->id, "run", json::Text(json::ToValue(question)), kReadTimeout,
                     [answered](std::exception_ptr failure, std::string answer) {
                         if (failure) answered->set_exception(std::move(failure));
                         else answered->set_value(std::move(answer));
                     });
    const std::string answer = future.get();
    if (answer.empty()) return std::nullopt;
    return json::To<Snapshot>(json::Parse(answer));
}

std::string Runs::AnswerQuestion(const std::string& body) {
    const auto question = json::To<RunSignal>(json::Parse(body));
    if (question.kind != kReadRecord && question.kind != kReadDocument) Control(question);
    const auto snapshot =
        ReadHere(question.project, question.uid, question.kind == kReadDocument ? Detail::Document : Detail::Record);
    return snapshot ? json::Text(json::ToValue(*snapshot)) : std::string();
}

void Runs::Await(const std::string& project, const std::string& uid, std::chrono::milliseconds timeout,
                 ResultHandler answer) {
    const RunPtr run = open_.Find(uid);
    if (run && run->Record().project != project) throw base::Error(base::codes::kNotExist);
    waiters_->Add(project, uid, base::SteadyNow() + timeout, std::move(answer));
    if (!run || !run->IsFast()) return;
    // A "fast" run that has already ended leaves no row from which the waiter would learn of it.
    std::unique_lock lock(run->mutex);
    const bool has_ended = IsFinal(run->status);
    lock.unlock();
    if (has_ended) AnswerCaller(*run);
}

std::optional<SubExecution> Runs::GetSubExecution(const InstanceKey& parent) {
    return databases_.OfProject(parent.project).Read([&](storage::Connection& connection) {
        return ReadLink(connection, parent);
    });
}

}  // namespace runs
