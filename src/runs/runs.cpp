/*
 * Takes new runs from a request to their first step, and shuts the parts that work on them down in
 * order. Accept builds the run in memory, Keeps decides whether this process works on it, and
 * Begin registers it, stores it and then has it driven, closed or handed over. Create puts further
 * writes, such as the link to a parent, into the transaction that stores the run. Call differs in
 * that it drives a run kept here in the caller's own thread, without storing it first, while Await
 * only adds a waiter to a run that exists.
 */
#include "runs/runs.h"

#include <algorithm>
#include <utility>

#include "base/crypto/crypto.h"
#include "runs/live/run_log.h"
#include "runs/records/open_run_rows.h"
#include "state/asks.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A workflow that calls itself would grow without end.
constexpr std::int64_t kMaxDepth = 50;

// Undoes the start of a run beside an open one.
struct AlreadyRunning {
    std::int64_t count;
};

}  // namespace

Runs::Runs(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions,
           state::Bundle& state, const config::CmdFlag& flag)
    : databases_(databases),
      workflows_(workflows),
      definitions_(definitions),
      state_(state),
      flag_(flag),
      sender_(databases, background_),
      waiters_(databases, definitions.Types(), *state.broadcast, background_, sender_),
      owned_(databases, state, background_, sender_, waiters_),
      callers_(owned_, waiters_, sender_, background_),
      reader_(databases, definitions, state, owned_),
      dispatcher_(databases, definitions, state, flag, owned_, sender_) {}

Runs::~Runs() { End(); }

void Runs::Start() {
    questions_ = state_.asks->Serve("run", [this](const std::string& body) { return AnswerQuestion(body); });
    dispatcher_.Start();
    callers_.Start();
}

void Runs::Interrupt() {
    // True for the first call only, so End and the destructor can come here again without
    // repeating the steps below.
    if (!interrupted_.request_stop()) return;
    questions_.reset();
    callers_.Stop();
    dispatcher_.Stop();
    owned_.Interrupt();
}

void Runs::End() {
    Interrupt();
    waiters_.Stop();
    background_.End();
    owned_.End();
    // Comes last, after pending saves are through: a run released earlier could be taken up
    // elsewhere from rows that lag behind.
    dispatcher_.FreeAll();
}

WorkflowToRun Runs::FindStored(std::int64_t workflow_id) {
    const std::optional<workflows::Workflow> workflow = workflows_.GetWorkflow(workflow_id);
    if (!workflow) throw base::Error(base::codes::kNotExist);
    return StoredWorkflow(*workflow);
}

// Every new run is made here, whoever starts it.
RunPtr Runs::Accept(StartRequest&& request) {
    // A request may bring just the id, as CreateExecutionTask does. CreateExecutionTasks brings
    // the whole workflow, so that it is looked up once for all runs.
    if (request.workflow.document.empty()) request.workflow = FindStored(request.workflow.id);
    const bool is_child = request.kind == StartKind::Child;
    Execution execution = RecordOf(std::move(request));
    if (execution.engine != kFast && execution.engine != kStandard)
        throw base::Error(base::codes::kInvalidParams, "invalid engine");
    workflows::DefinitionPtr definition = definitions_.Get(execution.apps);
    execution.uid = owned_.NewUid();
    execution.executeIp = state_.membership->Self().address;
    auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    run->openRow.owner = state_.membership->Id();
    try {
        // If this throws, no node is queued. Begin and Call then find nothing open in the ledger
        // and close the run instead of driving it.
        const int start = run->Definition().StartNode(run->Record().startAppInstId);
        run->Queue({.node = start});
    } catch (const base::Error& error) {
        // The run is accepted anyway and fails at once, so that its author finds the reason in the run itself.
        const std::string& wanted = run->Record().startAppInstId;
        run->error = wanted.empty() ? error.what() : fmt::format("{} \"{}\"", error.what(), wanted);
        WorkflowError(run->Uid(), "{}", run->error);
    }
    // Once "fast" is refused, a run on it needs a caller in this process's memory. If that caller
    // is "fast" itself, all kinds pass; if not, all but a child do. The throw comes before
    // anything is registered or stored, so there is nothing to undo.
    if (refuses_fast_ && run->IsFast()) {
        const RunPtr caller = owned_.Find(run->Record().pUid);
        // A web request or an agent would take the refusal for the answer. Only the node for workflows tries again.
        if (!caller || (is_child && !caller->IsFast())) throw ServerEnds();
    }
    return run;
}

void Runs::Accepted(Run& run) {
    if (!run.IsFast()) WorkflowInfo(run.Uid(), "started: {}", run.Record().name);
    owned_.GetObservers().Notify(run, [&](Observer& observer) { observer.Accepted(run); });
}

// Whether this process goes on with a run that it accepts. If not, the run will be stored without an owner.
bool Runs::Keeps(Run& run) {
    // A "fast" run can't be handed over, and one without open work only has to be closed, which
    // takes no slot.
    if (run.IsFast() || run.ledger.Open() == 0) return true;
    if (flag_.HasWorkingRole() && state_.membership->IsAlone()) return true;
    const bool needs_slot = owned_.GetDriver().NeedsSlot(run.Definition());
    // Without a fresh lease this process may have been evicted, and others would take the run away in mid-step.
    const bool may_work = flag_.HasWorkingRole() && state_.membership->HasFreshLease();
    const auto has_slot = [&] {
        return dispatcher_.FreeSlots() > 0 || owned_.GetDriver().HasFewSlots(run.Record().project);
    };
    // A run that needs no slot stays here whenever this process may work; slots are only looked at
    // for the others. With no free slot it still stays if its project has few.
    if (may_work && (!needs_slot || has_slot())) return true;
    // Goes into the row, so Keeps has to be called before the run is stored.
    run.openRow.owner = 0;
    run.openRow.needsSlot = needs_slot;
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
        runs.push_back(Accept({.workflow = workflow, .data = data, .byStranger = true}));
    // Begin looks at the first run, so it must not get an empty list. All come from one workflow,
    // which gives them the one engine and project it expects.
    if (!runs.empty()) BeginOrAbort(runs);
}

std::string Runs::CreateChild(const Run& parent, const Instance& instance, const workflows::Workflow& workflow,
                              std::string trigger_data) {
    const workflows::AppData& node = *parent.NodeOf(instance).app;
    // The callId depends only on the parent, the node and the two indexes, so the same instance
    // gets the same id when its step is repeated. Parent "u1", node "n3", index 2 and loop index 0
    // give the MD5 of "u1#n3#2#0"; a SharedId takes the place of the uid if there is one.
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
        .testUid = parent.TestUid(),
        .firstUid = parent.FirstCaller()};
    // A run without a link gives its child depth 1, so a parent at depth 49 may still start one at
    // 50, and that one can't start another.
    if (link.depth > kMaxDepth)
        throw base::Error(base::codes::kInvalidParams,
                          fmt::format("more than {} workflows have started each other in a row", kMaxDepth));
    const auto write_link = [&](storage::Connection& connection, const std::string& uid) {
        // Ties the child to the ownership of its parent: if this process no longer owns the
        // parent's row, the throw undoes the child's start too. A "fast" parent has no such row to
        // lock.
        if (!parent.IsFast() && !LockOwned(connection, parent.Uid(), parent.openRow.owner)) throw Fenced();
        SubExecution row = link;
        row.cUid = uid;
        connection.Insert(row);
    };
    return Create({.kind = StartKind::Child,
                   .workflow = StoredWorkflow(workflow),
                   .data = std::move(trigger_data),
                   .byStranger = parent.Record().byStranger,
                   .begunBy = parent.Record().begunBy,
                   .parent = {.uid = parent.Uid(), .agentDepth = parent.Record().agentDepth},
                   .extraWrite = write_link,
                   .ifUnclear = IfUnclear::KeepIt},
                  link);
}

// `link` ties a child to its parent.
std::string Runs::Create(StartRequest&& request, std::optional<SubExecution> link) {
    const bool may_be_left_out = MayBeLeftOut(request.kind);
    const bool is_test = request.kind == StartKind::Test;
    const IfUnclear if_unclear = request.ifUnclear;
    const ExtraWrite extra_write = std::move(request.extraWrite);
    std::function<void()> when_aborted = std::move(request.whenAborted);
    const RunPtr run = Accept(std::move(request));
    // Tests and workflows that allow repeated runs skip the check. For the rest, a kind that may
    // be left out gives way to an open run; other kinds start anyway, but are stored so that they
    // count.
    const bool must_be_seen = !is_test && !run->Definition().AllowsRepeatedRuns();
    const bool is_exclusive = may_be_left_out && must_be_seen;
    if (link) {
        link->cUid = run->Uid();
        run->link = std::move(link);
    }
    if (must_be_seen || run->link) run->openRow.isRequired = true;
    const auto also = [&](storage::Connection& connection) {
        // Counted in the transaction that stores the run, so the throw takes the new row back with
        // it. With one other run open, Create logs a count of 1 and returns "".
        if (const auto others = is_exclusive ? CountOtherRuns(connection, run->Record().workflowId, run->Uid()) : 0)
            throw AlreadyRunning{others};
        if (extra_write) extra_write(connection, run->Uid());
    };
    try {
        // Whether the Write is empty matters to Begin, which stores a "fast" run only when there
        // is something to write with it.
        Begin({&run, 1}, must_be_seen || extra_write ? Write(also) : Write());
    } catch (const AlreadyRunning& open) {
        base::log::Warning("[CreateExecutionTask] =>{}-{} has running execution count:{}, ignore",
                           run->Record().workflowId, run->Record().name, open.count);
        return {};
    } catch (const storage::UnclearCommit&) {
        if (if_unclear == IfUnclear::Abort) AbortUnclearStart(*run, std::move(when_aborted));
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
        // Owner 0 means that Call has already asked Keeps and got a no, so it isn't asked again.
        all.push_back({.hasWork = has_work, .keeps = run->openRow.owner != 0 && Keeps(*run)});
        // Registered before its row is written: the tick frees a run whose owner doesn't have it in memory.
        if (all.back().keeps) owned_.Add(run);
    }
    try {
        if (also || !runs.front()->IsFast()) owned_.SaveFirst(runs, also);
    } catch (...) {
        // The caller gets an error, so no run may stay registered here as if it had begun.
        for (std::size_t at = 0; at < runs.size(); ++at)
            if (all[at].keeps) owned_.Forget(runs[at]);
        throw;
    }
    // Only now, with the rows stored, do observers hear of the runs and do steps begin.
    for (std::size_t at = 0; at < runs.size(); ++at) {
        Accepted(*runs[at]);
        if (!all[at].keeps) dispatcher_.HandOver(*runs[at]);
        else if (all[at].hasWork) owned_.GetDriver().Post(runs[at], 0);
        else owned_.Close(runs[at]);
    }
}

// For a caller who has no way to find the runs after a failure.
void Runs::BeginOrAbort(std::span<const RunPtr> runs, const std::function<void()>& when_aborted) {
    try {
        Begin(runs);
    } catch (const storage::UnclearCommit&) {
        for (const RunPtr& run : runs) AbortUnclearStart(*run, when_aborted);
        throw;
    }
}

// If the run was stored after all, the tick finds it; this signal aborts it before it starts.
void Runs::AbortUnclearStart(const Run& run, std::function<void()> done) {
    sender_.SendUntilDone({.project = run.Record().project,
                           .uid = run.Uid(),
                           .kind = std::string(RunSignal::kAbort),
                           .data = "the database went away while the run was accepted, and its caller got an error"},
                          {}, std::move(done));
}

std::string Runs::Call(StartRequest request, ResultHandler answer, const Patience& patience) {
    // Taken before Accept, so the time spent on accepting counts against the caller's patience.
    const base::SteadyTime begin = base::SteadyNow();
    std::function<void()> when_aborted = std::move(request.whenAborted);
    const RunPtr run = Accept(std::move(request));
    // Set before the run is stored or driven, since it may end within this very call and has to
    // find its caller.
    run->caller.Wait(std::move(answer), begin, patience);
    if (!Keeps(*run)) {
        BeginOrAbort({&run, 1}, when_aborted);
        waiters_.FollowElsewhere(*run);
        return run->Uid();
    }
    const bool has_work = run->ledger.Open() > 0;
    owned_.Add(run);
    Accepted(*run);
    if (has_work) owned_.GetDriver().Drive(run, 0);
    else owned_.Close(run);
    callers_.Watch(run);
    return run->Uid();
}

void Runs::Await(const std::string& project, const std::string& uid, std::chrono::milliseconds timeout,
                 ResultHandler answer) {
    const RunPtr run = owned_.Find(uid);
    if (run && run->Record().project != project) throw base::Error(base::codes::kNotExist);
    // The waiter is added before the status is read. The other way round, a "fast" run that ends
    // in between would be missed by both, and the caller would hear nothing until the timeout.
    waiters_.Add(project, uid, base::SteadyNow() + timeout, std::move(answer));
    if (!run || !run->IsFast()) return;
    // A "fast" run that has already ended leaves no row from which the waiter would learn of it.
    std::unique_lock lock(run->mutex);
    const bool has_ended = IsFinal(run->status);
    lock.unlock();
    if (has_ended) waiters_.Answer(*run);
}

}  // namespace runs
