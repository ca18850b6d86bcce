// Runs from their acceptance to their end, in the process that owns them.

#include "runs/live/runs.h"

#include <algorithm>
#include <utility>

#include "base/crypto/crypto.h"
#include "runs/live/run_log.h"
#include "runs/ownership/dispatcher.h"
#include "runs/records/open_run_rows.h"
#include "runs/ownership/waiters.h"
#include "state/asks.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A workflow that calls itself would grow without end.
constexpr std::int64_t kMaxDepth = 50;
constexpr std::size_t kMaxUnsaved = 10'000;
// The extra time that a caller waits for the final save of a run that has ended within its timeout.
constexpr auto kLastSaveGrace = 10s;

// Undoes the start of a run beside an open one.
struct AlreadyRunning {
    std::int64_t count;
};

bool LeavesRow(const Run& run) { return !run.IsFast() || run.IsTest() || run.Definition().Document().storeInDb; }

}  // namespace

Runs::Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
           state::Bundle& state, const config::CmdFlag& flag)
    : databases_(databases),
      workflows_(workflows),
      definitions_(definitions),
      state_(state),
      flag_(flag),
      local_ip_(state.membership->Self().address),
      uids_(state.membership->Self().nodeNumber),
      writer_(databases, uids_, background_, observers_,
              {.mustClose = [this](const RunPtr& run) { Close(run); },
               .fenced = [this](const RunPtr& run) { Drop(run); },
               .signalled = [this](const RunPtr& run, const auto& signals) { Apply(run, signals); }}),
      waiters_(std::make_unique<Waiters>(databases, *state.broadcast, background_)),
      dispatcher_(std::make_unique<Dispatcher>(*this)) {}

Runs::~Runs() { End(); }

void Runs::Start() {
    questions_ = state_.asks->Serve("run", [this](const std::string& body) { return AnswerQuestion(body); });
    dispatcher_->Start();
}

void Runs::Interrupt() {
    if (!interrupted_.request_stop()) return;
    questions_.reset();
    dispatcher_->Stop();
    for (const RunPtr& run : open_.All()) {
        const std::lock_guard lock(run->mutex);
        run->RequestStop();
    }
}

void Runs::End() {
    Interrupt();
    waiters_->Stop();
    background_.End();
    writer_.WaitForSaves();
    const std::vector<RunPtr> left = open_.All();
    for (const RunPtr& run : left) {
        Run::Callbacks discarded;
        const std::lock_guard lock(run->mutex);
        discarded = run->Drop();
    }
    dispatcher_->FreeAll();
}

void Runs::Save(const RunPtr& run, std::function<void()> then) { writer_.Save(run, std::move(then)); }

bool Runs::SaveNow(const RunPtr& run, std::chrono::milliseconds timeout) {
    return writer_.SaveNow(run, interrupted_.get_token(), timeout);
}

bool Runs::IsSafelyOwned(const Run& run) const {
    return run.IsFast() || (state_.membership->HasFreshLease() && run.owner == state_.membership->Id());
}

WorkflowToRun Runs::FindStored(std::int64_t workflow_id) {
    const std::optional<workflows::Workflow> workflow = workflows_.GetWorkflow(workflow_id);
    if (!workflow) throw base::Error(base::codes::kNotExist);
    return StoredWorkflow(*workflow);
}

// Every new run is made here, whoever starts it.
RunPtr Runs::Accept(StartRequest&& request) {
    if (request.workflow.document.empty()) request.workflow = FindStored(request.workflow.id);
    Execution execution = RecordOf(std::move(request));
    if (execution.engine != kFast && execution.engine != kStandard)
        throw base::Error(base::codes::kInvalidParams, "invalid engine");
    workflows::DefinitionPtr definition = definitions_.Get(execution.apps);
    execution.uid = uids_.GenerateUid();
    execution.executeIp = local_ip_;
    auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    run->owner = state_.membership->Id();
    try {
        const int start = run->Definition().StartNode(run->Record().startAppInstId);
        run->Queue({.node = start});
    } catch (const base::Error& error) {
        // The run is accepted anyway and fails at once, so that its author finds the reason in the run itself.
        const std::string& wanted = run->Record().startAppInstId;
        run->error = wanted.empty() ? error.what() : fmt::format("{} \"{}\"", error.what(), wanted);
        WorkflowError(run->Uid(), "{}", run->error);
    }
    return run;
}

void Runs::Accepted(Run& run) {
    if (!run.IsFast()) WorkflowInfo(run.Uid(), "started: {}", run.Record().name);
    observers_.Notify(run, [&](Observer& observer) { observer.Accepted(run); });
}

// Whether this process goes on with a run that it accepts. If not, the run will be stored without an owner.
bool Runs::Keeps(Run& run) {
    if (run.IsFast() || run.ledger.Open() == 0) return true;
    if (flag_.HasWorkingRole() && state_.membership->IsAlone()) return true;
    const bool needs_slot = driver_->NeedsSlot(run.Definition());
    // Without a fresh lease this process may have been evicted, and others would take the run away in mid-step.
    const bool may_work = flag_.HasWorkingRole() && state_.membership->HasFreshLease();
    if (may_work && (!needs_slot || dispatcher_->FreeSlots() > 0)) return true;
    run.owner = 0;
    run.needsSlot = needs_slot;
    return false;
}

std::string Runs::CreateExecutionTask(std::int64_t workflow_id, std::string trigger_data, ExtraWrite extra_write,
                                      IfUnclear if_unclear) {
    return Create({.kind = StartKind::Trigger,
                   .workflow = {.id = workflow_id},
                   .data = std::move(trigger_data),
                   .extraWrite = std::move(extra_write),
                   .ifUnclear = if_unclear});
}

void Runs::CreateExecutionTasks(std::int64_t workflow_id, std::span<const std::string> trigger_data) {
    const WorkflowToRun workflow = FindStored(workflow_id);
    std::vector<RunPtr> runs;
    for (const std::string& data : trigger_data)
        runs.push_back(Accept({.kind = StartKind::Trigger, .workflow = workflow, .data = data}));
    if (!runs.empty()) BeginOrAbort(runs);
}

std::string Runs::CreateChild(const Run& parent, const Instance& instance, const workflows::Workflow& workflow,
                              std::string trigger_data) {
    const workflows::AppData& node = *parent.NodeOf(instance).app;
    const SubExecution link{
        .pWorkflowId = parent.Record().workflowId,
        .pUid = parent.Uid(),
        .pName = node.name,
        .pIndex = instance.index,
        .pLoopIndex = instance.loopIndex,
        .pNodeId = node.instId,
        .cWorkflowId = workflow.id,
        .depth = parent.link ? parent.link->depth + 1 : 1,
        .callId = base::MD5(fmt::format("{}#{}#{}#{}", parent.SharedId().empty() ? parent.Uid() : parent.SharedId(),
                                        node.instId, instance.index, instance.loopIndex)),
        .testUid = parent.TestUid()};
    if (link.depth > kMaxDepth)
        throw base::Error(base::codes::kInvalidParams,
                          fmt::format("more than {} workflows have started each other in a row", kMaxDepth));
    const auto write_link = [&](storage::Connection& connection, const std::string& uid) {
        if (!parent.IsFast() && !LockOwned(connection, parent.Uid(), parent.owner)) throw Fenced();
        SubExecution row = link;
        row.cUid = uid;
        connection.Insert(row);
    };
    return Create({.kind = StartKind::Child,
                   .workflow = StoredWorkflow(workflow),
                   .data = std::move(trigger_data),
                   .parent = {.uid = parent.Uid(), .agentDepth = parent.Record().agentDepth},
                   .extraWrite = write_link,
                   .ifUnclear = IfUnclear::KeepIt},
                  link);
}

// `link` ties a child to its parent.
std::string Runs::Create(StartRequest&& request, std::optional<SubExecution> link) {
    const bool may_be_left_out = MayBeLeftOut(request.kind);
    const IfUnclear if_unclear = request.ifUnclear;
    const ExtraWrite extra_write = std::move(request.extraWrite);
    const RunPtr run = Accept(std::move(request));
    const bool is_exclusive = may_be_left_out && !run->Definition().AllowsRepeatedRuns();
    if (link) {
        link->cUid = run->Uid();
        run->link = std::move(link);
    }
    if (is_exclusive || run->link) run->RequireOpenRow();
    const auto also = [&](storage::Connection& connection) {
        if (const auto others = is_exclusive ? CountOtherRuns(connection, run->Record().workflowId, run->Uid()) : 0)
            throw AlreadyRunning{others};
        if (extra_write) extra_write(connection, run->Uid());
    };
    try {
        Begin({&run, 1}, is_exclusive || extra_write ? Write(also) : Write());
    } catch (const AlreadyRunning& open) {
        base::log::Warning("[CreateExecutionTask] =>{}-{} has running execution count:{}, ignore",
                           run->Record().workflowId, run->Record().name, open.count);
        return {};
    } catch (const storage::UnclearCommit&) {
        if (if_unclear == IfUnclear::Abort) AbortUnclearStart(*run);
        throw;
    }
    return run->Uid();
}

// The runs are of one engine and one project.
void Runs::Begin(std::span<const RunPtr> runs, const Write& also) {
    struct New {
        bool hasWork;
        bool keeps;
    };
    std::vector<New> all;
    for (const RunPtr& run : runs) {
        const bool has_work = run->ledger.Open() > 0;
        all.push_back({.hasWork = has_work, .keeps = run->owner != 0 && Keeps(*run)});
        // Registered before its row is written: the tick frees a run whose owner doesn't have it in memory.
        if (all.back().keeps) open_.Add(run);
    }
    try {
        if (also || !runs.front()->IsFast()) writer_.SaveFirst(runs, also);
    } catch (...) {
        for (std::size_t at = 0; at < runs.size(); ++at)
            if (all[at].keeps) open_.Remove(*runs[at], false);
        throw;
    }
    for (std::size_t at = 0; at < runs.size(); ++at) {
        Accepted(*runs[at]);
        if (!all[at].keeps) dispatcher_->HandOver(*runs[at]);
        else if (all[at].hasWork) driver_->Post(runs[at], 0);
        else Close(runs[at]);
    }
}

// For a caller who has no way to find the runs after a failure.
void Runs::BeginOrAbort(std::span<const RunPtr> runs) {
    try {
        Begin(runs);
    } catch (const storage::UnclearCommit&) {
        for (const RunPtr& run : runs) AbortUnclearStart(*run);
        throw;
    }
}

// If the run was stored after all, the tick finds it; this signal aborts it before it starts.
void Runs::AbortUnclearStart(const Run& run) {
    SendUntilDone({.project = run.Record().project,
                   .uid = run.Uid(),
                   .kind = std::string(RunSignal::kAbort),
                   .data = "the database went away while the run was accepted, and its caller got an error"});
}

std::string Runs::Call(StartRequest request, ResultHandler answer, std::chrono::milliseconds timeout) {
    const base::SteadyTime deadline = base::SteadyNow() + timeout;
    const RunPtr run = Accept(std::move(request));
    run->callerDeadline = deadline;
    if (!Keeps(*run)) {
        BeginOrAbort({&run, 1});
        AwaitOrStop(*run, std::move(answer));
        return run->Uid();
    }
    run->answer = std::move(answer);
    const bool has_work = run->ledger.Open() > 0;
    open_.Add(run);
    Accepted(*run);
    if (has_work) driver_->Drive(run, 0);
    else Close(run);

    // Only quick steps ran in this thread, and most calls have ended with them: those need no timer.
    std::unique_lock lock(run->mutex);
    const bool waits = run->answer != nullptr;
    lock.unlock();
    if (waits && timeout != kNoTimeout) At(run, deadline, [this](const RunPtr& late) { OnTimeout(late); });
    return run->Uid();
}

// For the caller of a run that another process has.
void Runs::AwaitOrStop(const Run& run, ResultHandler answer) {
    const std::string& project = run.Record().project;
    waiters_->Add(project, run.Uid(), run.callerDeadline, [this, project, answer = std::move(answer)](Result result) {
        if (result.late) SendUntilDone({.project = project, .uid = result.uid, .kind = std::string(RunSignal::kStop)});
        answer(std::move(result));
    });
}

void Runs::OnTimeout(const RunPtr& run) {
    std::unique_lock lock(run->mutex);
    if (!run->answer) return;
    if (const auto grace = run->closedAt + kLastSaveGrace; IsFinal(run->status) && base::SteadyNow() < grace) {
        lock.unlock();
        return At(run, grace, [this](const RunPtr& late) { OnTimeout(late); });
    }
    const ResultHandler answer = std::exchange(run->answer, nullptr);
    const Status status = run->status;
    lock.unlock();
    WorkflowWarn(run->Uid(), "takes too long for its caller, stop it");
    answer({.uid = run->Uid(), .status = status, .late = true});
    Apply(run, {{.kind = std::string(RunSignal::kStop)}});
}

// Does nothing when the caller was already answered.
void Runs::AnswerCaller(Run& run) {
    std::unique_lock lock(run.mutex);
    const ResultHandler answer = std::exchange(run.answer, nullptr);
    if (!answer && waiters_->IsEmpty()) return;
    Result result{.uid = run.Uid(), .status = run.status, .output = run.output, .error = run.error};
    // Somebody has stopped it; a run that ends itself with a "stop" node has done what it should.
    if (result.error.empty() && result.status != Status::Done && run.StopToken().stop_requested())
        result.error = "the run was stopped";
    lock.unlock();
    waiters_->Tell(result);
    if (answer) answer(std::move(result));
}

// The call comes on a worker thread, and not at all once the run has left this process's memory.
void Runs::At(const RunPtr& run, base::SteadyTime moment, std::function<void(const RunPtr&)> call) {
    const auto timer = background_.At(moment, [this, weak = std::weak_ptr(run), call = std::move(call)] {
        if (const RunPtr alive = weak.lock()) background_.Later([alive, call] { call(alive); });
    });
    std::unique_lock lock(run->mutex);
    if (run->timers) return run->timers->push_back(timer);
    lock.unlock();
    background_.Cancel(timer);
}

void Runs::WakeAt(const RunPtr& run, std::size_t instance, const DueTime& due) {
    At(run, due.steady, [this, instance, due](const RunPtr& waiting) {
        std::unique_lock lock(waiting->mutex);
        const bool waits_for_it = waiting->At(instance).until.steady == due.steady;
        lock.unlock();
        if (waits_for_it) Wake(waiting, instance);
    });
}

void Runs::PostAt(const RunPtr& run, std::size_t instance, base::SteadyTime moment) {
    At(run, moment, [this, instance](const RunPtr& queued) { driver_->Post(queued, instance); });
}

void Runs::AbortAt(const RunPtr& run, base::SteadyTime moment, std::string_view reason) {
    At(run, moment, [this, reason](const RunPtr& late) {
        Apply(late, {{.kind = std::string(RunSignal::kAbort), .data = std::string(reason)}});
    });
}

void Runs::Wake(const RunPtr& run, std::size_t instance) {
    {
        const std::lock_guard lock(run->mutex);
        if (!run->Wake(instance)) return;
    }
    driver_->Post(run, instance);
}

void Runs::NodeRan(Run& run, const Instance& instance) {
    observers_.Notify(run, [&](Observer& observer) { observer.NodeRan(run, instance); });
}

void Runs::Close(const RunPtr& run) {
    bool leaves_nothing = false;
    {
        const std::lock_guard lock(run->mutex);
        if (run->IsDropped()) return;
        run->endAt = base::Now();
        run->closedAt = base::SteadyNow();
        if (run->startAt == base::Time{}) run->startAt = run->endAt;
        if (run->status == Status::Stopping) run->status = Status::Stop;
        else run->status = run->error.empty() ? Status::Done : Status::Error;
        if (LeavesRow(*run)) run->PersistAtEnd();
        if (run->link) {
            run->link->cOutput = run->output;
            // The output is read when it is written: one that the database refuses is gone by the next try.
            run->AddClosingWrite([this, run = run.get()](storage::Connection& connection) {
                std::unique_lock again(run->mutex);
                const SubExecution link = *run->link;
                const Status end = run->status;
                again.unlock();
                EndLink(connection, run->Record().project, link, end);
            });
        }
        observers_.Notify(*run, [&](Observer& observer) {
            if (Write write = observer.Closing(*run)) run->AddClosingWrite(std::move(write));
        });
        leaves_nothing = !Changes::Any(*run);
    }
    if (leaves_nothing) return Closed(run);
    // The caller of a "fast" run doesn't wait for its row, unless the database has fallen far behind.
    if (run->IsFast() && writer_.CountSaves() < kMaxUnsaved) AnswerCaller(*run);
    Save(run, [this, run] { background_.Later([this, run] { Closed(run); }); });
}

void Runs::Closed(const RunPtr& run) {
    if (!run->IsFast())
        WorkflowInfo(run->Uid(), "ended: {}, {} ms", Text(run->status), (run->endAt - run->startAt).count());
    // A waiting caller has received the result; otherwise somebody may ask for it a moment later.
    Forget(run, !LeavesRow(*run) && run->callerDeadline == base::SteadyTime{});
    observers_.Notify(*run, [&](Observer& observer) { observer.Closed(*run); });
    AnswerCaller(*run);
    if (run->wasTakenUp) waiters_->Announce(run->Uid());
}

// The run goes on elsewhere, or nowhere until something wakes it. Its steps here end, and observers are not notified.
void Runs::Drop(const RunPtr& run) {
    Run::Callbacks discarded;
    std::unique_lock lock(run->mutex);
    discarded = run->Drop();
    ResultHandler answer = std::exchange(run->answer, nullptr);
    const bool has_rows = run->HasRows();
    lock.unlock();
    Forget(run, false);
    if (!answer) return;
    if (has_rows) AwaitOrStop(*run, std::move(answer));
    else answer({.uid = run->Uid(), .status = Status::Error, .error = "the server has lost its place in the cluster"});
}

void Runs::Forget(const RunPtr& run, bool keep_a_while) {
    open_.Remove(*run, keep_a_while);
    std::unique_lock lock(run->mutex);
    const auto timers = std::exchange(run->timers, std::nullopt);
    lock.unlock();
    if (timers)
        for (const Timers::Id& timer : *timers) background_.Cancel(timer);
}

}  // namespace runs
