#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "base/workers.h"
#include "config/settings.h"
#include "runs/live/background.h"
#include "runs/live/run.h"
#include "runs/live/start_request.h"
#include "runs/ownership/callers.h"
#include "runs/ownership/dispatcher.h"
#include "runs/ownership/owned_runs.h"
#include "runs/ownership/signal_sender.h"
#include "runs/ownership/waiters.h"
#include "runs/records/run_signal.h"
#include "runs/run_reader.h"
#include "state/bundle.h"
#include "storage/database.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace runs {

// The server ends, and a run on "fast" would end with it. Its caller may try again later.
class ServerEnds : public storage::Unavailable {
public:
    ServerEnds() : storage::Unavailable("") {}
    const char* what() const noexcept override { return "the server is ending, so no run on \"fast\" begins"; }
};

// Starts runs, waits for their end, and tells them what has happened, whichever process has them. The database is the
// source of truth: nothing is reported to the outside before it is durable.
class Runs {
public:
    Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
         state::Bundle& state, const config::CmdFlag& flag);
    ~Runs();

    OwnedRuns& Owned() { return owned_; }
    RunReader& Reader() { return reader_; }

    // Begins to take up runs that have no owner, among them those that the last process left open.
    void Start();

    // Starting runs (runs.cpp)

    // Accepts a run: when this returns its uid, the run is durable and will end, whatever happens. "" when the
    // workflow's schedule forbids a second run beside an open one.
    std::string CreateExecution(StartRequest request) { return Create(std::move(request)); }
    // Accepts a run whose caller waits for its end. It runs in this thread for as long as its steps are quick. `answer`
    // is called once, on any thread, when the run has ended or was stopped and that is durable. When the caller's
    // patience is over first, he gets what the run has answered, and it goes on; else the result is `late` and the run
    // is stopped.
    std::string Call(StartRequest request, ResultHandler answer, const Patience& patience = kNoTimeout);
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
    // Calls `answer` as `Call` does, but a timeout leaves the run alone, and `answer` hears of nothing else. For a run
    // that has rows or lives here.
    void Await(const std::string& project, const std::string& uid, std::chrono::milliseconds timeout,
               ResultHandler answer);

    // Telling runs what has happened (runs_signals.cpp)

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

    // All open runs of the workflow, among them tests.
    void StopExecutionsOf(const std::string& project, std::int64_t workflow_id);
    // False when the project has no such run. One that has ended stays as it is.
    bool StopExecution(const std::string& project, const std::string& uid, std::string_view reason = {});
    // The same for marking it as paused or resumed; its nodes go on all the same.
    bool SetPaused(const std::string& project, const std::string& uid, bool paused);
    // Stops the run for which this instance has waited, inside the transaction that cancels the instance.
    static void StopChild(storage::Connection& connection, const InstanceKey& parent);
    // The "stop" node: the run will end as stopped and its caller is answered now, while its other branches go on.
    void MarkStopped(const std::string& uid);

    // From now on, no run on "fast" begins but those that steps at work here call: whoever else wants one gets a
    // ServerEnds, and confirms no message that nobody would answer.
    void RefuseFast() { refuses_fast_ = true; }
    // Call while callers can still be reached: whoever waits for a run that outlasts the server soon hears what becomes
    // of it, and so does whoever starts one from now on. Otherwise he would take it for lost, and do things twice.
    void AnswerCallers() { callers_.AnswerBeforeEnd(); }

    // The driver calls both at shutdown, while it can still be called. `Interrupt` stops claiming runs and tells
    // running steps to end early; `End` waits for pending saves and releases the open runs.
    void Interrupt();
    void End();

private:
    WorkflowToRun FindStored(std::int64_t workflow_id);
    RunPtr Accept(StartRequest&& request);
    std::string Create(StartRequest&& request, std::optional<SubExecution> link = std::nullopt);
    void Accepted(Run& run);
    bool Keeps(Run& run);
    void Begin(std::span<const RunPtr> runs, const Write& also = {});
    void BeginOrAbort(std::span<const RunPtr> runs, const std::function<void()>& when_aborted = {});
    void AbortUnclearStart(const Run& run, std::function<void()> done = {});
    bool Control(RunSignal signal);
    std::string AnswerQuestion(const std::string& body);

    storage::Databases& databases_;
    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    state::Bundle& state_;
    const config::CmdFlag& flag_;

    // In the order in which each builds on those before it.
    Background background_;
    SignalSender sender_;
    Waiters waiters_;
    OwnedRuns owned_;
    Callers callers_;
    RunReader reader_;
    Dispatcher dispatcher_;
    std::stop_source interrupted_;
    std::atomic<bool> refuses_fast_ = false;
    state::Subscription questions_;
};

}  // namespace runs
