#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/uid.h"
#include "config/settings.h"
#include "runs/live/background.h"
#include "runs/live/driver.h"
#include "runs/live/observer.h"
#include "runs/ownership/runs_in_memory.h"
#include "runs/live/run.h"
#include "runs/saving/run_writer.h"
#include "runs/live/start_request.h"
#include "runs/records/run_signal.h"
#include "state/broadcast.h"
#include "state/bundle.h"
#include "storage/database.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace runs {

class Dispatcher;
class Waiters;

inline constexpr std::chrono::milliseconds kNoTimeout = std::chrono::years(100);
// How long an ended run that left no row can still be looked up.
inline constexpr std::chrono::seconds kEndedRunTtl{30};

// A run as readers see it at one moment.
struct Snapshot {
    Execution execution;  // with its status, times, output and error; without `apps`
    // If that was asked for: its document, in which each node has its latest outputs; and for each node, how many are
    // left out in front of them.
    workflows::WorkflowData document;
    std::vector<std::int64_t> earlier;
};
BOOST_DESCRIBE_STRUCT(Snapshot, (), (execution, document, earlier))

// The runs of this installation, from their acceptance to their end. The database is the source of truth: nothing is
// reported to the outside before it is durable. An open run has at most one owner, the process that has it in memory;
// what is offered here to callers works whichever process that is.
class Runs {
public:
    Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
         state::Bundle& state, const config::CmdFlag& flag);
    ~Runs();

    // Call both before `Start`.
    void SetDriver(Driver& driver) { driver_ = &driver; }
    void Observe(Observer& observer) { observers_.Add(observer); }
    // Begins to take up runs that have no owner, among them those that the last process left open.
    void Start();

    // Starting runs (runs.cpp)

    // Accepts a run: when this returns its uid, the run is durable and will end, whatever happens. "" when the
    // workflow's schedule forbids a second run beside an open one.
    std::string CreateExecution(StartRequest request) { return Create(std::move(request)); }
    // Accepts a run whose caller waits for its end. It runs in this thread for as long as its steps are quick. `answer`
    // is called once, on any thread, when the run has ended or was stopped and that is durable. When `timeout` passes
    // first, the result is `late` and the run is stopped.
    std::string Call(StartRequest request, ResultHandler answer, std::chrono::milliseconds timeout = kNoTimeout);
    // `CreateExecution` for the trigger of a stored workflow.
    std::string CreateExecutionTask(std::int64_t workflow_id, std::string trigger_data, ExtraWrite extra_write = {},
                                    IfUnclear if_unclear = IfUnclear::Abort);
    // The same once for each of these data, in their order; all runs share one transaction, so none is stored when this
    // throws. Not for a schedule, which may forbid a second run.
    void CreateExecutionTasks(std::int64_t workflow_id, std::span<const std::string> trigger_data);
    // The run that an instance of a node starts, stored in one transaction with their link. Its end wakes that
    // instance.
    std::string CreateChild(const Run& parent, const Instance& instance, const workflows::Workflow& workflow,
                            std::string trigger_data);

    // Reading runs (reading.cpp)

    enum class Detail { Record, Document };
    // Nothing when the project has no such run.
    std::optional<Snapshot> GetExecutionById(const std::string& project, const std::string& uid,
                                             Detail detail = Detail::Record);
    // Some outputs of a node as JSON, one after the other: of its pass `first`, counted from 0, and of those behind it.
    // Throws Error when the project has no such run, or the node no such pass.
    void ReadOutputs(const std::string& project, const std::string& uid, const std::string& node, std::size_t first,
                     std::size_t count, const std::function<void(std::string)>& take);
    // Calls `answer` as `Call` does, but a timeout leaves the run alone. For a run that has rows or lives here.
    void Await(const std::string& project, const std::string& uid, std::chrono::milliseconds timeout,
               ResultHandler answer);
    std::optional<SubExecution> GetSubExecution(const InstanceKey& parent);
    // Call it, without the run's lock, before a step that reads variables of the workflow.
    void ReadInitialValues(Run& run);
    // The run if it is in this process's memory, else loaded from its rows, else null.
    RunPtr Load(const std::string& project, const std::string& uid);
    // Null unless it is in this process's memory: open, or ended a moment ago without leaving a row.
    RunPtr Find(const std::string& uid) const { return open_.Find(uid); }
    std::vector<RunPtr> AllInMemory() const { return open_.All(); }
    std::size_t CountOpen() const { return open_.Count(); }
    // Runs of the workflow that no process of a cluster has room for yet.
    std::int64_t CountUnclaimed(const std::string& project, std::int64_t workflow_id);

    // Telling runs what has happened (signals.cpp)

    // Wakes a waiting instance, inside the transaction that stores the cause: a vote, a submission. Call it before
    // anything else is written there. False when the run is known to have ended.
    bool Signal(storage::Connection& connection, const InstanceKey& waiting);

    enum class Answered { Yes, NotExist, Repeated, Cancelled, NotReady };
    struct Verdict {
        Answered answered;
        std::string node = {};  // the id and name of one that was cancelled
    };
    // Data from outside for the instance that waits with this token; only the first counts. What `cause` writes is
    // stored with it, or neither is.
    using Cause = std::function<void(storage::Connection&, const InstanceKey&)>;
    Verdict Answer(const std::string& token, const std::string& data, const Cause& cause = {});

    // False when the project has no such run. One that has ended stays as it is.
    bool StopExecution(const std::string& project, const std::string& uid);
    // The same for marking it as paused or resumed; its nodes go on all the same.
    bool SetPaused(const std::string& project, const std::string& uid, bool paused);
    // Stops the run for which this instance has waited, inside the transaction that cancels the instance.
    static void StopChild(storage::Connection& connection, const InstanceKey& parent);
    // The "stop" node: the run will end as stopped and its caller is answered now, while its other branches go on.
    void MarkStopped(const std::string& uid);

    // For the driver, none of it under the run's lock (runs.cpp)

    // Makes everything durable that has happened to the run, then calls `then`, on any thread; `then` must not block.
    // "fast" runs call it at once.
    void Save(const RunPtr& run, std::function<void()> then = {});
    // The same, waiting for it. False when the run has another owner by then, or the server ends.
    bool SaveNow(const RunPtr& run, std::chrono::milliseconds timeout = kNoTimeout);
    // Whether nobody can take the run over in the next seconds, so that a node may begin its external effects.
    bool IsSafelyOwned(const Run& run) const;
    // Wakes a waiting instance at this time, unless something else does so earlier.
    void WakeAt(const RunPtr& run, std::size_t instance, const DueTime& due);
    void Wake(const RunPtr& run, std::size_t instance);
    // Runs a queued instance at this moment.
    void PostAt(const RunPtr& run, std::size_t instance, base::SteadyTime moment);
    // The run ends as failed at this moment, unless it has ended by then.
    void AbortAt(const RunPtr& run, base::SteadyTime moment, std::string_view reason);
    // Call when the last instance has ended.
    void Close(const RunPtr& run);
    void NodeRan(Run& run, const Instance& instance);

    // A driver calls both at shutdown, while it can still be called. `Interrupt` stops claiming runs and tells running
    // steps to end early; `End` waits for pending saves and releases the open runs.
    void Interrupt();
    void End();

private:
    friend class Dispatcher;

    WorkflowToRun FindStored(std::int64_t workflow_id);
    RunPtr Accept(StartRequest&& request);
    std::string Create(StartRequest&& request, std::optional<SubExecution> link = std::nullopt);
    void Accepted(Run& run);
    bool Keeps(Run& run);
    void Begin(std::span<const RunPtr> runs, const Write& also = {});
    void BeginOrAbort(std::span<const RunPtr> runs);
    void AbortUnclearStart(const Run& run);
    void AwaitOrStop(const Run& run, ResultHandler answer);
    void AnswerCaller(Run& run);
    void Closed(const RunPtr& run);
    void OnTimeout(const RunPtr& run);
    void At(const RunPtr& run, base::SteadyTime moment, std::function<void(const RunPtr&)> call);
    void Drop(const RunPtr& run);
    void Forget(const RunPtr& run, bool keep_a_while);

    bool Send(storage::Connection& connection, RunSignal signal);
    bool Control(RunSignal signal);
    void SendUntilDone(RunSignal signal);
    void Deliver(const RunPtr& run);
    void Apply(const RunPtr& run, const std::vector<RunSignal>& signals);
    void EndLink(storage::Connection& connection, const std::string& project, const SubExecution& link, Status end);

    std::optional<Snapshot> ReadHere(const std::string& project, const std::string& uid, Detail detail);
    bool MayRead(const RunPtr& run);
    bool ReadOutputsHere(const RunSignal& first, std::size_t count, const std::function<void(std::string)>& take);
    std::string AskAcceptor(const RunSignal& question);
    std::string AnswerQuestion(const std::string& body);

    storage::Databases& databases_;
    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    state::Bundle& state_;
    const config::CmdFlag& flag_;
    const std::string local_ip_;
    base::UidGenerator uids_;
    Driver* driver_ = nullptr;
    Observers observers_;
    OpenRuns open_;
    std::stop_source interrupted_;

    Background background_;
    RunWriter writer_;
    const std::unique_ptr<Waiters> waiters_;
    const std::unique_ptr<Dispatcher> dispatcher_;
    state::Subscription questions_;
};

}  // namespace runs
