#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/uid.h"
#include "config/settings.h"
#include "runs/live/open_runs.h"
#include "runs/live/run.h"
#include "runs/live/run_writer.h"
#include "runs/records/app_inst.h"
#include "storage/database.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace runs {

inline constexpr std::chrono::milliseconds kNoTimeout{0};
// So long people can ask for a run that left no row.
inline constexpr std::chrono::seconds kRemembered{30};

// Moves runs on: takes queued instances and runs their nodes.
class Driver {
public:
    virtual ~Driver() = default;
    // The queued instance has its turn, in this thread as far as it touches nothing outside.
    virtual void Drive(const RunPtr& run, std::size_t instance) = 0;
    // The same on another thread.
    virtual void Post(const RunPtr& run, std::size_t instance) = 0;
    // An instance whose step was cut off by the end of the process, and which must not simply run again.
    virtual void CutOff(const RunPtr& run, std::size_t instance) = 0;
};

// The run that the trigger of a stored workflow starts; what it was started with is still missing.
Execution ExecutionOf(const workflows::Workflow& workflow);

// Listens to what happens to runs. Called without a lock on the run; it must return soon.
class Observer {
public:
    virtual ~Observer() = default;
    virtual void Accepted(Run&) {}
    virtual void NodeRan(Run&, const Instance&) {}
    virtual void Stopped(Run&) {}
    virtual void Closed(Run&) {}
};

// The runs of this installation, from their acceptance to their end. Rows are the truth: nobody outside hears of
// anything before it is durable.
class Runs {
public:
    Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
         const config::CmdFlag& flag);
    ~Runs();

    // Both before anything starts.
    void SetDriver(Driver& driver) { driver_ = &driver; }
    void Observe(Observer& observer) { observers_.push_back(&observer); }

    // Accepts a run: when this returns its uid, the run is durable and will end, whatever happens. The record says what
    // to run, for whom and with which data.
    std::string CreateExecution(Execution execution);
    // Accepts a run whose caller waits for its end. It runs in this thread as far as it is quick. `answer` is called
    // once, on any thread, when the run has ended or was stopped and that is durable. When `timeout` is over first,
    // the run is marked `late`, the caller is answered and the run is stopped.
    RunPtr Call(Execution execution, std::function<void(Run&)> answer, std::chrono::milliseconds timeout = kNoTimeout);
    // Starts a stored workflow. "" when its schedule forbids a second run beside an open one. What `extra_write` writes
    // is stored together with the run, whose uid it gets, or neither is: it may refuse the run by a failure.
    using ExtraWrite = std::function<void(storage::Connection&, const std::string& uid)>;
    std::string CreateExecutionTask(std::int64_t workflow_id, std::string trigger_data,
                                    const ExtraWrite& extra_write = {});

    // The run that a waiting node instance started: both are accepted in one transaction. Its end wakes that instance.
    std::string CreateChild(Execution execution, SubExecution link);
    std::optional<SubExecution> GetSubExecution(const Run& parent, const Instance& instance);

    // An open run, or one that ended a moment ago without leaving a row; null when there is none.
    RunPtr Find(const std::string& uid);
    // The run in memory, else as its rows tell it; null when the project has none. The caller only reads it.
    RunPtr GetExecutionById(const std::string& project, const std::string& uid);
    std::size_t CountOpen() const { return open_.Count(); }

    // False when the project has no such run. One that has ended stays as it is.
    bool StopExecution(const std::string& project, const std::string& uid);
    // The "stop" node: the run will end as stopped and its caller hears of it now, while its other branches go on.
    void MarkStopped(Run& run);

    enum class Answered { Yes, NotExist, Repeated, Cancelled, NotReady };
    // Data from outside for the node instance that waits with this token. `done` is called once the answer is durable,
    // and gets the instance's node id and name when it was cancelled.
    void Answer(const std::string& token, std::string data, std::function<void(Answered, std::string)> done);

    // What its driver calls, none of it under the run's lock:
    // Makes everything durable that has happened to the run, then calls `then`, on any thread; it only hands work on.
    // "fast" runs call it at once.
    void Save(const RunPtr& run, std::function<void()> then = {});
    // The same, waiting for it. False when the server ends before that.
    bool SaveNow(const RunPtr& run);
    // Wakes a waiting instance at this moment, unless something else does so earlier.
    void WakeAt(const RunPtr& run, std::size_t instance, base::Time moment);
    void Wake(const RunPtr& run, std::size_t instance);
    // A queued instance has its turn at this moment.
    void PostAt(const RunPtr& run, std::size_t instance, base::Time moment);
    // The last instance has ended.
    void Close(const RunPtr& run);
    void NodeRan(Run& run, const Instance& instance);

    // Goes on with the runs that the last process left open: finds them at once, and reads them while new ones start.
    // Lookups from outside wait until all are read, or fail while the database is away.
    void Recover();
    // Lets nothing new happen by itself and waits for what is on its way to the database. A driver that ends calls it
    // while it can still be called.
    void End();

private:
    RunPtr Accept(Execution execution);
    void Begin(const RunPtr& run, const ExtraWrite& extra_write = {});
    void ResolveUnclearStart(const RunPtr& run, Changes changes, bool adopt);
    bool Open(const RunPtr& run);
    void Closed(const RunPtr& run);
    void SetTimeout(const RunPtr& run, std::chrono::milliseconds timeout, base::Time deadline);
    void OnTimeout(const RunPtr& run, std::chrono::milliseconds timeout);
    bool Stop(const RunPtr& run);
    void WakeParent(const SubExecution& link);
    // A run that the last process left open, and what its instances were doing.
    struct LeftOpen {
        RunPtr run;
        bool isOver;
        std::vector<std::size_t> queued = {};
        std::vector<std::size_t> cutOff = {};
        std::vector<std::pair<std::size_t, base::Time>> waiting = {};
        std::vector<SubExecution> endedChildren = {};
    };
    void RetryUntilDone(std::function<void()> job);
    void AwaitRecovery() const;
    std::vector<LeftOpen> ReadLeftOpen(const std::vector<std::string>& uids);
    RunPtr ReadOpenRun(const std::string& uid);
    static LeftOpen LookAt(const RunPtr& run);
    void Resume(const LeftOpen& left);
    std::vector<SubExecution> EndedChildren(const Run& parent, const std::set<std::string>& open);
    void ForgetLostChildren(std::int64_t last_link);

    storage::Databases& databases_;
    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    const config::CmdFlag& flag_;
    const std::string local_ip_;
    base::UidGenerator uids_;
    Driver* driver_ = nullptr;
    std::vector<Observer*> observers_;
    OpenRuns open_;

    std::promise<void> recovered_;
    const std::shared_future<void> recovery_ = recovered_.get_future();
    std::atomic<bool> database_away_ = false;

    Background background_;
    RunWriter writer_{databases_, uids_, background_, [this](const RunPtr& run) { Close(run); }};
    const base::PeriodicTask forgetting_{kRemembered,
                                         [this](std::stop_token) { open_.Forget(base::Now() - kRemembered); }};
};

}  // namespace runs
