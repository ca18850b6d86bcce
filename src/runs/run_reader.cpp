/*
 * Looks for a single run in this process's memory, then in its rows and, for a snapshot or a
 * node's outputs, in the process whose number the uid carries. What comes from memory is copied
 * under the run's mutex and handed out only if MayRead agrees; otherwise the rows are read.
 * AskAcceptor sends a question and Answer serves it on the other side, with the same local reads
 * but without asking further. The member ids in awaited_, guarded by mutex_, keep a silent process
 * from holding up many threads.
 */
#include "runs/run_reader.h"

#include <algorithm>
#include <future>
#include <span>
#include <utility>

#include "runs/live/document.h"
#include "runs/records/open_run.h"
#include "runs/saving/run_rows.h"
#include "runs/saving/stored_passes.h"
#include "state/asks.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr auto kReadTimeout = 5s;
// A process that is alive has answered by then, unless much is asked of it. For one that isn't, no more than one thread
// waits any longer.
constexpr auto kUsualAnswer = 1s;

// A question to the process that has a "fast" run is a signal, or one of these in its place.
constexpr std::string_view kReadRecord = "record";
constexpr std::string_view kReadDocument = "document";
constexpr std::string_view kReadOutput = "output";  // of the node `nodeId` in its pass `index`

Snapshot SnapshotOf(const Passes& passes, Detail detail) {
    Snapshot snapshot{.execution = passes.OfRun().CurrentRecord()};
    snapshot.execution.apps.clear();
    if (detail == Detail::Document) {
        ShownRun shown = Document(passes);
        snapshot.document = std::move(shown.document);
        snapshot.earlier = std::move(shown.earlier);
    }
    return snapshot;
}

// The database has refused what the run brought, so its rows say something else.
bool HasGivenUp(const Run& run) {
    const std::lock_guard lock(run.mutex);
    return run.refusals > 0;
}

bool IsDropped(const Run& run) {
    const std::lock_guard lock(run.mutex);
    return run.IsDropped();
}

std::size_t PlaceOf(const Run& run, std::string_view node) {
    const int place = run.Definition().Find(node);
    if (place == workflows::Definition::kUnknown) throw base::Error(base::codes::kNotExist);
    return static_cast<std::size_t>(place);
}

template <class T>
std::span<const T> Part(std::span<const T> all, std::int64_t first, std::size_t count) {
    // The order of the checks matters: once `first` is known to lie between 0 and the size, the
    // subtraction can't wrap around. Of 5 items, first 3 with count 2 gives the last two, count 3
    // throws, and first 5 with count 0 gives an empty span.
    if (first < 0 || std::cmp_greater(first, all.size()) || count > all.size() - static_cast<std::size_t>(first))
        throw base::Error(base::codes::kNotExist);
    return all.subspan(static_cast<std::size_t>(first), count);
}

}  // namespace

std::optional<Snapshot> RunReader::GetExecutionById(const std::string& project, const std::string& uid, Detail detail) {
    if (auto snapshot = ReadHere(project, uid, detail)) return snapshot;
    const std::string_view kind = detail == Detail::Document ? kReadDocument : kReadRecord;
    const std::string answer = AskAcceptor({.project = project, .uid = uid, .kind = std::string(kind)});
    return answer.empty() ? std::nullopt : std::optional(json::To<Snapshot>(json::Parse(answer)));
}

// What a reader sees must be durable: it may call a callback's address at once, on any process. If this is false, the
// run's rows tell more.
bool RunReader::MayRead(const RunPtr& run) {
    if (run->IsFast()) return true;
    // A save that succeeds isn't enough: after a refusal the copy from memory is withheld and the
    // caller turns to the rows.
    if (owned_.SaveNow(run, kReadTimeout)) return !HasGivenUp(*run);
    // SQLite shows what is committed before it is on the disk, and the disk may hang.
    const bool shows_early =
        databases_.Main().Read([](storage::Connection& connection) { return connection.IsSqlite(); });
    // On SQLite the rows are no way out after a failed save, so the reader gets an error, unless
    // the run has been dropped.
    if (shows_early && !IsDropped(*run)) throw storage::Unavailable("run " + run->Uid() + " can't be stored");
    return false;
}

std::optional<Snapshot> RunReader::ReadHere(const std::string& project, const std::string& uid, Detail detail) {
    if (const RunPtr run = owned_.Find(uid)) {
        if (run->Record().project != project) return std::nullopt;
        // The copy is made before the save that MayRead waits for, so that save covers what is in
        // it; a later copy could hold a step that isn't stored yet. The mutex is released first
        // because MayRead's helpers lock it too.
        std::unique_lock lock(run->mutex);
        Snapshot snapshot = SnapshotOf(Passes(*run), detail);
        lock.unlock();
        if (MayRead(run)) return snapshot;
    }
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> std::optional<Snapshot> {
        std::optional<Execution> execution = ReadExecution(connection, project, uid);
        if (!execution) return std::nullopt;
        if (detail == Detail::Document)
            return SnapshotOf(StoredPasses(connection, *std::move(execution), definitions_), detail);
        execution->apps.clear();
        return Snapshot{.execution = *std::move(execution)};
    });
}

std::optional<Beginning> RunReader::FindBeginning(const std::string& project, const std::string& uid) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return FindInWeeks(connection, WeeksToSearch(connection, uid), {}, [&](const RunTables& tables) {
            return tables.Find<Beginning>("where uid=? and project=?", uid, project);
        });
    });
}

void RunReader::ReadOutputs(const std::string& project, const std::string& uid, const std::string& node,
                            std::size_t first, std::size_t count, const std::function<void(std::string)>& take) {
    // Used twice: its index is the first pass for the local read, then moves on by one with each
    // question. First 4 and count 3 ask for passes 4, 5 and 6.
    RunSignal question{.project = project,
                       .uid = uid,
                       .kind = std::string(kReadOutput),
                       .nodeId = node,
                       .index = static_cast<std::int64_t>(first)};
    if (ReadOutputsHere(question, count, take)) return;
    for (; count > 0; --count, ++question.index) {
        std::string output = AskAcceptor(question);
        if (output.empty()) throw base::Error(base::codes::kNotExist);
        take(std::move(output));
    }
}

// False when the run isn't here.
bool RunReader::ReadOutputsHere(const RunSignal& first, std::size_t count,
                                const std::function<void(std::string)>& take) {
    std::int64_t taken = 0;
    if (const RunPtr run = owned_.Find(first.uid); run && run->Record().project == first.project) {
        std::unique_lock lock(run->mutex);
        // A copy, because the mutex is let go in the loop and the run may go on meanwhile.
        const std::vector<int> shown = ShownPasses(*run).at(PlaceOf(*run, first.nodeId));
        for (const int number : Part<int>(shown, first.index, count)) {
            std::string output = json::Text(OutputOf(run->At(static_cast<std::size_t>(number))));
            // MayRead can wait for seconds and locks this mutex itself, and `take` is the caller's
            // code, so neither runs under the lock.
            lock.unlock();
            // This text is neither handed over nor counted, so the rows are asked for the same
            // pass.
            if (!MayRead(run)) break;
            take(std::move(output));
            ++taken;
            lock.lock();
        }
        if (std::cmp_equal(taken, count)) return true;
    }
    // Also after a lost connection the job goes on where it was.
    return databases_.OfProject(first.project).Read([&](storage::Connection& connection) {
        std::optional<Execution> execution = ReadExecution(connection, first.project, first.uid);
        if (!execution) return false;
        // With index 10, count 5 and 2 already taken, this reads 3 outputs from 12 on. If the read
        // is repeated after one more, `taken` is 3 and it goes on with 2 from 13.
        const std::int64_t next = first.index + taken;
        const std::size_t left = count - static_cast<std::size_t>(taken);
        const auto give = [&](const json::Value& output) {
            take(json::Text(output));
            ++taken;
        };
        const StoredPasses passes(connection, *std::move(execution), definitions_, first.nodeId);
        const Run& run = passes.OfRun();
        const std::size_t node = PlaceOf(run, first.nodeId);
        // The rows of a "fast" run give a node's outputs as one array in the document, not as
        // passes. Without a runtime that array is empty, and asking for any output throws.
        if (run.IsFast()) {
            const auto& runtime = run.Definition().Document().apps[node].runtime;
            const json::Array outputs = runtime ? runtime->output : json::Array();
            for (const json::Value& output : Part<json::Value>(outputs, next, left)) give(output);
            return true;
        }
        const std::vector<int> shown = ShownPasses(run).at(node);
        passes.Read(Part<int>(shown, next, left), [&](const Instance& instance) {
            give(OutputOf(instance));
            return true;
        });
        return true;
    });
}

std::int64_t RunReader::CountUnclaimed(const std::string& project, std::int64_t workflow_id) {
    // Rows with owner 0 and needs_slot set come from Runs::Keeps, when it declines a run that
    // needs a slot. A process on its own answers 0 without a query.
    if (state_.membership->IsAlone()) return 0;
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Count<OpenRun>("where owner=0 and needs_slot=? and workflow_id=?", true, workflow_id);
    });
}

RunPtr RunReader::Load(const std::string& project, const std::string& uid) {
    // Gives the live object itself, while a run read from rows is a new object that isn't entered
    // in owned_ here. Unlike ReadHere, this doesn't wait for a save.
    if (RunPtr run = owned_.Find(uid)) return run->Record().project == project ? run : nullptr;
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> RunPtr {
        std::optional<Execution> execution = ReadExecution(connection, project, uid);
        return execution ? ReadRun(connection, *std::move(execution), definitions_) : nullptr;
    });
}

std::string RunReader::AskAcceptor(const RunSignal& question) {
    const std::optional<int> node = base::NodeNumberOfUid(question.uid);
    if (!node || *node == state_.membership->Self().nodeNumber) return {};
    const std::vector<state::Member> members = state_.membership->Living();
    const auto acceptor = std::ranges::find(members, *node, &state::Member::nodeNumber);
    if (acceptor == members.end()) return {};

    // Shared with the callback, which may still be called after this thread has given up below and
    // left.
    const auto answered = std::make_shared<std::promise<std::string>>();
    std::future<std::string> future = answered->get_future();
    state_.asks->Ask(acceptor->id, "run", json::Text(json::ToValue(question)), kReadTimeout,
                     [answered](std::exception_ptr failure, std::string answer) {
                         if (failure) answered->set_exception(std::move(failure));
                         else answered->set_value(std::move(answer));
                     });
    if (future.wait_for(kUsualAnswer) == std::future_status::ready) return future.get();
    std::unique_lock lock(mutex_);
    // The first thread to wait beyond a second enters the member and stays; a later one finds the
    // id taken and fails at once. The mutex is free during the long wait, or the others would hang
    // here instead of failing.
    if (!awaited_.insert(acceptor->id).second)
        throw base::Error(base::codes::kNotReady, "the process that has this run doesn't answer");
    lock.unlock();
    future.wait();
    lock.lock();
    // Must come before get(), which throws when the question has failed: an id left in the set
    // would turn away every later thread that waits beyond a second.
    awaited_.erase(acceptor->id);
    lock.unlock();
    return future.get();
}

std::optional<std::string> RunReader::Answer(const RunSignal& question) {
    if (question.kind == kReadOutput) {
        std::string output;
        ReadOutputsHere(question, 1, [&](std::string read) { output = std::move(read); });
        return output;
    }
    // Nothing means that this isn't a question to read, while "" below means a read that found no
    // run; the two must stay apart.
    if (question.kind != kReadRecord && question.kind != kReadDocument) return std::nullopt;
    const auto snapshot =
        ReadHere(question.project, question.uid, question.kind == kReadDocument ? Detail::Document : Detail::Record);
    return snapshot ? json::Text(json::ToValue(*snapshot)) : std::string();
}

std::optional<SubExecution> RunReader::GetSubExecution(const InstanceKey& parent) {
    return databases_.OfProject(parent.project).Read([&](storage::Connection& connection) {
        return ReadLink(connection, parent);
    });
}

}  // namespace runs
