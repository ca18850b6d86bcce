#include "runs/live/runs.h"

#include <algorithm>
#include <utility>

#include "base/addresses.h"
#include "base/log.h"
#include "runs/live/changes.h"
#include "runs/live/document.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A workflow that calls itself would grow without end.
constexpr std::int64_t kMaxDepth = 50;
constexpr std::size_t kMaxUnsaved = 10'000;

bool IsOpen(const Run& run) { return !IsFinal(run.status); }

// Whether the schedule may start a run beside an open one.
bool AllowsRepeatedRuns(const workflows::WorkflowData& document) {
    const auto node = std::ranges::find(document.apps, "crontab", &workflows::AppData::template_);
    if (node == document.apps.end()) return true;
    const json::Value* allowed = node->parameters.if_contains("allow_repeated");
    return !allowed || *allowed == true || *allowed == "true";
}

// Nothing when nobody waits or the caller has heard already.
std::function<void(Run&)> TakeAnswer(Run& run) {
    const std::lock_guard lock(run.mutex);
    return std::exchange(run.answer, nullptr);
}

void AnswerCaller(Run& run) {
    if (const auto answer = TakeAnswer(run)) answer(run);
}

}  // namespace

Execution ExecutionOf(const workflows::Workflow& workflow) {
    return {.workflowId = workflow.id,
            .name = workflow.name,
            .mode = "trigger",
            .project = workflow.project,
            .user = workflow.user,
            .executor = workflow.user,
            .triggerApp = workflow.triggerApp,
            .engine = workflow.engine,
            .apps = std::string(workflows::kByDigest) + workflow.md5};
}

Runs::Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
           const config::CmdFlag& flag)
    : databases_(databases),
      workflows_(workflows),
      definitions_(definitions),
      flag_(flag),
      local_ip_(base::GetLocalIpV4()),
      uids_(base::NodeNumber(local_ip_)) {}

Runs::~Runs() { End(); }

void Runs::End() {
    background_.End();
    writer_.WaitForSaves();
}

void Runs::Save(const RunPtr& run, std::function<void()> then) { writer_.Save(run, std::move(then)); }

bool Runs::SaveNow(const RunPtr& run) { return writer_.SaveNow(run); }

RunPtr Runs::Accept(Execution execution) {
    if (execution.engine != kFast && execution.engine != kStandard)
        throw base::Error(base::codes::kInvalidParams, "invalid engine");
    workflows::DefinitionPtr definition = definitions_.Get(execution.apps);
    execution.uid = uids_.GenerateUid();
    execution.executeIp = local_ip_;
    auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    try {
        const int start = run->Definition().StartNode(run->Record().startAppInstId, run->Record().triggerApp);
        run->Queue({.node = start});
    } catch (const base::Error& error) {
        // It is accepted all the same, and ends at once: its author finds the reason where he looks for the run.
        run->error = error.what();
    }
    if (!run->IsFast()) base::log::Info("[{}] started: {}", run->Uid(), run->Record().name);
    return run;
}

std::string Runs::CreateExecution(Execution execution) {
    const RunPtr run = Accept(std::move(execution));
    Begin(run);
    return run->Uid();
}

std::string Runs::CreateChild(Execution execution, SubExecution link) {
    if (link.depth > kMaxDepth)
        throw base::Error(base::codes::kInvalidParams,
                          fmt::format("more than {} workflows have started each other in a row", kMaxDepth));
    const RunPtr run = Accept(std::move(execution));
    link.cUid = run->Uid();
    run->link = std::move(link);
    run->ChangeLink();
    Begin(run);
    return run->Uid();
}

void Runs::Begin(const RunPtr& run, const ExtraWrite& extra_write) {
    if (extra_write || Changes::Any(*run)) {
        Changes changes(*run, uids_);
        try {
            databases_.OfProject(run->Record().project).Write([&](storage::Connection& connection) {
                changes.Write(connection, false);
                if (extra_write) extra_write(connection, run->Uid());
            });
        } catch (const storage::UnclearCommit&) {
            // A schedule or a parent tries again and then finds its own row: for them the run must go on.
            ResolveUnclearStart(run, std::move(changes), extra_write || run->link);
            throw;
        }
    }
    if (Open(run)) driver_->Post(run, 0);
}

// The caller has got an error. If the run was stored all the same, it goes on (`adopt`) or ends without having begun.
void Runs::ResolveUnclearStart(const RunPtr& run, Changes changes, bool adopt) {
    RetryUntilDone([this, run, changes = std::move(changes), adopt] {
        if (!databases_.OfProject(run->Record().project).Write([&](storage::Connection& connection) {
                return changes.WereWritten(connection);
            }))
            return;
        if (!adopt) {
            run->error = "not started: the database went away while the run was accepted, and its caller got an error";
            run->CancelAll();
        }
        if (Open(run)) driver_->Post(run, 0);
    });
}

// Makes an accepted run known. False when it has nothing to do and is closed at once.
bool Runs::Open(const RunPtr& run) {
    const bool has_work = run->ledger.Open() > 0;
    open_.Add(run);
    for (Observer* observer : observers_) observer->Accepted(*run);
    if (!has_work) Close(run);
    return has_work;
}

RunPtr Runs::Call(Execution execution, std::function<void(Run&)> answer, std::chrono::milliseconds timeout) {
    const base::Time deadline = base::Now() + timeout;
    const RunPtr run = Accept(std::move(execution));
    run->answer = std::move(answer);
    // Only quick steps run in this thread, and most calls end with them: those need no timer.
    if (Open(run)) driver_->Drive(run, 0);
    if (timeout != kNoTimeout) SetTimeout(run, timeout, deadline);
    return run;
}

void Runs::SetTimeout(const RunPtr& run, std::chrono::milliseconds timeout, base::Time deadline) {
    {
        const std::lock_guard lock(run->mutex);
        if (!run->answer) return;
    }
    background_.At(deadline, [this, uid = run->Uid(), timeout] {
        if (const RunPtr late = open_.Find(uid)) background_.Later([this, late, timeout] { OnTimeout(late, timeout); });
    });
}

void Runs::OnTimeout(const RunPtr& run, std::chrono::milliseconds timeout) {
    std::function<void(Run&)> answer;
    {
        const std::lock_guard lock(run->mutex);
        if (!run->answer) return;
        // One that has just ended is being stored, and then its caller gets the output.
        if (IsOpen(*run) || base::Now() - run->endAt >= timeout) {
            answer.swap(run->answer);
            run->late = true;
        }
    }
    if (!answer) return SetTimeout(run, timeout, base::Now() + timeout);
    base::log::Warning("[{}] takes too long for its caller, stop it", run->Uid());
    answer(*run);
    Stop(run);
}

std::string Runs::CreateExecutionTask(std::int64_t workflow_id, std::string trigger_data,
                                      const ExtraWrite& extra_write) {
    const std::optional<workflows::Workflow> workflow = workflows_.GetWorkflow(workflow_id);
    if (!workflow) throw base::Error(base::codes::kNotExist);
    Execution execution = ExecutionOf(*workflow);
    if (!AllowsRepeatedRuns(definitions_.Get(execution.apps)->Document())) {
        AwaitRecovery();
        const auto open = std::ranges::count_if(
            open_.All(), [&](const RunPtr& run) { return run->Record().workflowId == workflow_id; });
        if (open > 0) {
            base::log::Warning("[CreateExecutionTask] =>{}-{} has running execution count:{}, ignore", workflow_id,
                               workflow->name, open);
            return {};
        }
    }
    execution.triggerData = std::move(trigger_data);
    const RunPtr run = Accept(std::move(execution));
    Begin(run, extra_write);
    return run->Uid();
}

std::optional<SubExecution> Runs::GetSubExecution(const Run& parent, const Instance& instance) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<SubExecution>("where p_uid=? and p_node_id=? and p_index=? and p_loop_index=?",
                                             parent.Uid(), parent.NodeOf(instance).app->instId, instance.index,
                                             instance.loopIndex);
    });
}

RunPtr Runs::Find(const std::string& uid) {
    if (RunPtr run = open_.Find(uid)) return run;
    AwaitRecovery();
    return open_.Find(uid);
}

RunPtr Runs::GetExecutionById(const std::string& project, const std::string& uid) {
    if (RunPtr run = Find(uid)) return run->Record().project == project ? run : nullptr;
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> RunPtr {
        auto execution = connection.Find<Execution>("where uid=? and project=?", uid, project);
        if (!execution) return nullptr;
        auto definition = definitions_.Get(execution->apps);
        return ReadRun(connection, std::move(*execution), std::move(definition));
    });
}

void Runs::MarkStopped(Run& run) {
    {
        const std::lock_guard lock(run.mutex);
        if (!IsOpen(run)) return;
        run.status = Status::Stopping;
        run.MarkDirty();
    }
    const RunPtr self = run.shared_from_this();
    Save(self, [this, self] { background_.Later([self] { AnswerCaller(*self); }); });
}

bool Runs::StopExecution(const std::string& project, const std::string& uid) {
    const RunPtr run = Find(uid);
    if (!run || run->Record().project != project) return GetExecutionById(project, uid) != nullptr;
    if (!Stop(run)) return true;
    SaveNow(run);
    AnswerCaller(*run);
    return true;
}

// False when it has ended already.
bool Runs::Stop(const RunPtr& run) {
    bool closes = false;
    {
        const std::lock_guard lock(run->mutex);
        if (!IsOpen(*run)) return false;
        run->status = Status::Stopping;
        run->MarkDirty();
        run->RequestStop();
        closes = run->CancelAll();
    }
    for (Observer* observer : observers_) observer->Stopped(*run);
    if (closes) Close(run);
    Save(run);
    return true;
}

void Runs::Answer(const std::string& token, std::string data, std::function<void(Answered, std::string)> done) {
    const auto row = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<AppInst>("where trigger_token=? and trigger_token<>'' order by id desc limit 1", token);
    });
    if (!row) return done(Answered::NotExist, {});
    Status status = ToStatus(row->status);
    if (const RunPtr run = Find(row->executionUid)) {
        std::optional<std::size_t> answered;
        bool queued = false;
        {
            const std::lock_guard lock(run->mutex);
            if (const auto number = run->FindInstance(row->nodeId, row->index, row->loopIndex)) {
                Instance& instance = run->At(*number);
                status = instance.answered && instance.status == Status::Doing ? Status::Done : instance.status;
                if (status == Status::Doing) {
                    instance.triggerData = std::move(data);
                    instance.answered = true;
                    run->Change(*number);
                    answered = number;
                    // One that is still inside its step hears of it when the step ends.
                    queued = run->ledger.Wake(*number) == Ledger::Woken::Queued;
                }
            }
        }
        if (answered) {
            if (queued) driver_->Post(run, *answered);
            return Save(run, [done = std::move(done)] { done(Answered::Yes, {}); });
        }
    }
    if (status == Status::Done || status == Status::Error) return done(Answered::Repeated, {});
    if (status == Status::Cancel) return done(Answered::Cancelled, row->nodeId + "-" + row->name);
    done(Answered::NotReady, {});
}

void Runs::WakeAt(const RunPtr& run, std::size_t instance, base::Time moment) {
    background_.At(moment, [this, weak = std::weak_ptr(run), instance] {
        if (const RunPtr waiting = weak.lock()) Wake(waiting, instance);
    });
}

void Runs::PostAt(const RunPtr& run, std::size_t instance, base::Time moment) {
    background_.At(moment, [this, run, instance] { driver_->Post(run, instance); });
}

void Runs::Wake(const RunPtr& run, std::size_t instance) {
    {
        const std::lock_guard lock(run->mutex);
        if (run->ledger.Wake(instance) != Ledger::Woken::Queued) return;
        run->Change(instance);
    }
    driver_->Post(run, instance);
}

void Runs::NodeRan(Run& run, const Instance& instance) {
    for (Observer* observer : observers_) observer->NodeRan(run, instance);
}

void Runs::Close(const RunPtr& run) {
    bool leaves_nothing = false;
    {
        const std::lock_guard lock(run->mutex);
        run->endAt = base::Now();
        if (run->startAt == base::Time{}) run->startAt = run->endAt;
        if (run->status == Status::Stopping) run->status = Status::Stop;
        else run->status = run->error.empty() ? Status::Done : Status::Error;
        run->MarkDirty();
        if (run->IsFast() && (run->IsTest() || run->Definition().Document().storeInDb)) run->PersistAtEnd();
        if (run->link) {
            run->link->cStatus = Text(Status::Done);
            run->link->cOutput = run->output;
            run->ChangeLink();
        }
        leaves_nothing = !Changes::Any(*run);
    }
    if (leaves_nothing) return Closed(run);
    // The caller of a "fast" run doesn't wait for its row, unless the database has fallen far behind.
    if (run->IsFast() && writer_.CountSaves() < kMaxUnsaved) AnswerCaller(*run);
    Save(run, [this, run] { background_.Later([this, run] { Closed(run); }); });
}

void Runs::Closed(const RunPtr& run) {
    if (!run->IsFast())
        base::log::Info("[{}] ended: {}, {} ms", run->Uid(), Text(run->status), (run->endAt - run->startAt).count());
    // A caller takes the result with him; otherwise somebody may ask for it a moment later.
    const bool has_row = !run->IsFast() || run->IsTest() || run->Definition().Document().storeInDb;
    const auto answer = TakeAnswer(*run);
    open_.Remove(*run, !has_row && !answer);
    for (Observer* observer : observers_) observer->Closed(*run);
    if (answer) answer(*run);
    if (run->link) WakeParent(*run->link);
}

void Runs::WakeParent(const SubExecution& link) {
    const RunPtr parent = open_.Find(link.pUid);
    if (!parent) return;
    std::optional<std::size_t> instance;
    {
        const std::lock_guard lock(parent->mutex);
        instance = parent->FindInstance(link.pNodeId, link.pIndex, link.pLoopIndex);
    }
    if (instance) Wake(parent, *instance);
}

}  // namespace runs
