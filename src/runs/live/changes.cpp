/*
 * Carries the state of a run between memory and its rows. The constructor copies what has changed
 * and clears the marks in the run, so the run can go on while Write stores the copy. If that save
 * is given up, PutBack sets the marks again, and the next Changes picks up the values of that
 * time. WereWritten tells whether a first save got through after all. ReadRun goes the other way
 * and builds a run from its rows, with instances, delays, link and variables.
 */
#include "runs/live/changes.h"

#include <algorithm>
#include <utility>

#include "base/addresses.h"
#include "base/log.h"
#include "runs/live/document.h"

namespace runs {
namespace {

// Rounds up, so that the full second never lies before the moment itself: 1500 ms become 2 s. The
// exact value is stored beside it in milliseconds.
std::int64_t CeilSeconds(base::Time time) {
    return std::chrono::ceil<std::chrono::seconds>(time).time_since_epoch().count();
}

}  // namespace

Changes::Changes(Run& run, base::UidGenerator& uids) : then(std::move(run.after_save_)) {
    // A vector that has been moved from may still hold something, and its steps must not run a
    // second time.
    run.after_save_.clear();
    if (run.changed_) {
        execution_ = run.execution_;
        execution_.status = Text(run.status);
        execution_.startAt = base::TimeText(run.startAt);
        execution_.endAt = base::TimeText(run.endAt);
        execution_.workflowOutput = run.output;
        execution_.error = run.error;
        // What it was started with may be what is too large.
        if (run.gave_up_) execution_.triggerData.clear();
        // The document of a fast run goes into its own row, with the trigger data as they were
        // just decided on, so that what was cleared above doesn't return through the document.
        if (run.IsFast()) {
            workflows::WorkflowData document = Document(run);
            document.triggerData = execution_.triggerData;
            execution_.apps = json::Text(json::ToValue(document));
        }
        // The run counts as stored from here on, before anything is written, so a later Changes
        // updates the row instead of inserting it. PutBack takes this back if the insert fails.
        insert_ = !run.stored_;
        update_ = run.stored_;
        run.stored_ = true;
        run.changed_ = false;
    } else {
        // Write finds the rows of the variables by this uid even when the row of the run has no
        // change.
        execution_.uid = run.execution_.uid;
    }
    for (const std::size_t number : run.changed_instances_) TakeInstance(run, number, uids);
    taken_ = std::exchange(run.changed_instances_, {});
    for (const std::string& name : run.changed_variables_) variables_.push_back(run.variables_.at(name));
    run.changed_variables_.clear();
    if (run.link_changed_)
        (run.link->id == 0 && run.link->cStatus != Text(Status::Done) ? new_link_ : ended_link_) = run.link;
    run.link_changed_ = false;
}

// Turns one changed instance into a row, and its wait into a delay if that differs from the last
// one taken. Marks the instance as unchanged and stored, which PutBack can undo.
void Changes::TakeInstance(Run& run, std::size_t number, base::UidGenerator& uids) {
    Instance& instance = run.At(number);
    const workflows::AppData& app = *run.NodeOf(instance).app;
    const Ledger::State state = run.ledger.At(number);
    AppInst row{.index = instance.index,
                .loopIndex = instance.loopIndex,
                .executionUid = run.Uid(),
                .workflowId = run.Record().workflowId,
                .nodeId = app.instId,
                .template_ = app.template_,
                .project = run.Record().project,
                .apps = json::Text(json::ToValue(WithRuntime(run, instance))),
                .status = std::string(Text(instance.status)),
                .state = static_cast<std::int64_t>(state),
                .tries = instance.tries,
                .executeIp = run.Record().executeIp,
                .triggerData = instance.triggerData,
                .answered = instance.answered,
                .triggerToken = instance.triggerToken,
                .cost = instance.Cost()};

    // One that has been woken keeps it to its end: after a crash it must not wait a second time.
    const base::Time until = state == Ledger::State::Gone ? base::Time{} : instance.until;
    // With no delay so far and a wait until 5000 ms, before is zero and after is 5000. Once the
    // instance is gone, before is 5000 and after is zero, which deletes the row. Equal values need
    // no write.
    if (until != instance.delayed) {
        delays_.push_back({.instance = number,
                           .row = {.index = instance.index,
                                   .loopIndex = instance.loopIndex,
                                   .engine = run.Record().engine,
                                   .executionUid = run.Uid(),
                                   .workflowId = run.Record().workflowId,
                                   .workflowUser = run.Record().user,
                                   .project = run.Record().project,
                                   .appInstId = app.instId,
                                   .name = app.name,
                                   .ts = CeilSeconds(until),
                                   .milliseconds = until.time_since_epoch().count()},
                           .before = instance.delayed,
                           .after = until});
        instance.delayed = until;
    }
    instance.changed = false;
    // The fields set below go only into a new row; the update in Write leaves them alone.
    if (instance.stored) return changed_instances_.push_back(std::move(row));

    instance.stored = true;
    row.uid = uids.GenerateUid();
    row.name = app.name;
    row.desc = app.desc;
    row.user = run.Record().user;
    // A negative number means no gateway. The position in the run isn't stored, so the row names
    // the gateway by node and index, and ReadRun looks it up again.
    if (instance.gateway >= 0) {
        const Instance& gateway = run.At(static_cast<std::size_t>(instance.gateway));
        row.eventGatewayInstid = run.NodeOf(gateway).app->instId;
        row.eventGatewayIndex = gateway.index;
    }
    new_instances_.push_back(std::move(row));
    new_.push_back(number);
}

void Changes::PutBack(Run& run) const {
    // The steps of this save go before those that were added since, which keeps their order.
    run.after_save_.insert(run.after_save_.begin(), then.begin(), then.end());
    // Only a failed insert makes the run unstored again. After a failed update the row is still
    // there, and an insert would double it.
    run.stored_ = run.stored_ && !insert_;
    run.changed_ = run.changed_ || insert_ || update_;
    run.link_changed_ = run.link_changed_ || new_link_ || ended_link_;
    for (const std::size_t number : taken_) run.Change(number);
    for (const std::size_t number : new_) run.At(number).stored = false;
    // With the former moment restored, the next save sees the difference once more and writes the
    // delay again.
    for (const Delay& delay : delays_) run.At(delay.instance).delayed = delay.before;
    for (const LocalVariableInst& variable : variables_) run.changed_variables_.push_back(variable.variableName);
}

// Inserts are the part that can't simply be repeated, so with `again` each first deletes the row
// that an earlier attempt may have left. The updates set fixed values and may run twice.
void Changes::Write(storage::Connection& connection, bool again) {
    // One node can have several instances, so it takes the index and the loop index too to name a
    // single row.
    constexpr std::string_view kInstance = "where execution_uid=? and node_id=? and `index`=? and loop_index=?";
    constexpr std::string_view kDelay = "where execution_uid=? and app_inst_id=? and `index`=? and loop_index=?";
    if (insert_) {
        if (again) connection.Delete<Execution>("where uid=?", execution_.uid);
        // The insert must not carry an id from an earlier attempt; the same goes for the other
        // rows below.
        execution_.id = 0;
        connection.Insert(execution_);
    } else if (update_) {
        connection.Update<Execution>("status=?, start_at=?, end_at=?, workflow_output=?, error=? where uid=?",
                                     execution_.status, execution_.startAt, execution_.endAt, execution_.workflowOutput,
                                     execution_.error, execution_.uid);
    }
    if (new_link_) {
        if (again) connection.Delete<SubExecution>("where c_uid=?", new_link_->cUid);
        new_link_->id = 0;
        connection.Insert(*new_link_);
    }
    if (ended_link_)
        connection.Update<SubExecution>("c_status=?, c_output=? where c_uid=?", ended_link_->cStatus,
                                        ended_link_->cOutput, ended_link_->cUid);
    for (AppInst& row : new_instances_) {
        if (again) connection.Delete<AppInst>(kInstance, row.executionUid, row.nodeId, row.index, row.loopIndex);
        row.id = 0;
        connection.Insert(row);
    }
    for (const AppInst& row : changed_instances_)
        connection.Update<AppInst>(
            "apps=?, status=?, state=?, tries=?, execute_ip=?, trigger_data=?, answered=?, trigger_token=?, cost=? "
            "where execution_uid=? and node_id=? and `index`=? and loop_index=?",
            row.apps, row.status, row.state, row.tries, row.executeIp, row.triggerData, row.answered, row.triggerToken,
            row.cost, row.executionUid, row.nodeId, row.index, row.loopIndex);
    for (Delay& delay : delays_) {
        DelayAppinstQueue& row = delay.row;
        // A moved wait, say from 5000 to 8000, is deleted and inserted anew, a finished one is
        // only deleted, and a first one is only inserted.
        if (again || delay.before != base::Time{})
            connection.Delete<DelayAppinstQueue>(kDelay, row.executionUid, row.appInstId, row.index, row.loopIndex);
        row.id = 0;
        if (delay.after != base::Time{}) connection.Insert(row);
    }
    for (LocalVariableInst& variable : variables_) {
        // Nothing records whether a variable has a row yet, so the update tries first, and the
        // insert follows when it reports none.
        if (connection.Update<LocalVariableInst>("variable_value=? where execution_uid=? and variable_name=?",
                                                 variable.variableValue, execution_.uid, variable.variableName) > 0)
            continue;
        variable.id = 0;
        connection.Insert(variable);
    }
}

bool Changes::WereWritten(storage::Connection& connection) const {
    // Unlike a read, an update waits for the transaction that holds the row.
    if (insert_) return connection.Update<Execution>("uid=uid where uid=?", execution_.uid) > 0;
    // Changes that insert neither the run nor a link have no such row to look for, and the answer
    // is false.
    return new_link_ && connection.Update<SubExecution>("c_uid=c_uid where c_uid=?", new_link_->cUid) > 0;
}

RunPtr ReadRun(storage::Connection& connection, Execution execution, workflows::DefinitionPtr definition) {
    const auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    const std::string& uid = run->Uid();
    run->RestoreSelf();
    // The order matters for gateways: the search below sees only the instances restored so far, so
    // a gateway needs a lower id than those that refer to it.
    const auto rows = connection.Select<AppInst>("where execution_uid=? order by id", uid);
    const auto delays = connection.Select<DelayAppinstQueue>("where execution_uid=?", uid);
    for (const AppInst& row : rows) {
        Instance instance{.node = run->Definition().Find(row.nodeId),
                          .index = static_cast<int>(row.index),
                          .loopIndex = static_cast<int>(row.loopIndex),
                          .status = ToStatus(row.status),
                          .tries = static_cast<int>(row.tries),
                          .triggerToken = row.triggerToken,
                          .triggerData = row.triggerData,
                          .answered = row.answered};
        // Such a row is left out and the rest of the run is still read. Later instances then move
        // up, so a position is no lasting name for an instance.
        if (instance.node == workflows::Definition::kUnknown) {
            base::log::Error("[{}] The stored instance of node {} belongs to no node of the document", uid, row.nodeId);
            continue;
        }
        if (!row.eventGatewayInstid.empty()) {
            const auto gateway = std::ranges::find_if(run->Instances(), [&](const Instance& other) {
                return other.index == row.eventGatewayIndex && run->NodeOf(other).app->instId == row.eventGatewayInstid;
            });
            if (gateway != run->Instances().end())
                instance.gateway = static_cast<int>(gateway - run->Instances().begin());
        }
        const auto delay = std::ranges::find_if(delays, [&](const DelayAppinstQueue& waiting) {
            return waiting.appInstId == row.nodeId && waiting.index == row.index && waiting.loopIndex == row.loopIndex;
        });
        // Both get the same moment, or the next save would take the wait for a new one and write
        // it again.
        if (delay != delays.end())
            instance.until = instance.delayed = base::Time(std::chrono::milliseconds(delay->milliseconds));
        // Reads back the runtime values that TakeInstance put into the document of the node.
        TakeRuntime(json::To<workflows::AppData>(json::Parse(row.apps)), instance);
        auto state = static_cast<Ledger::State>(row.state);
        // What changed nothing outside may simply run again; what was stopped while it ran is over.
        if (state == Ledger::State::Running &&
            (!run->NodeOf(instance).type || run->NodeOf(instance).type->effect != "outside"))
            state = Ledger::State::Queued;
        // The final status wins over the stored state, so an instance that has ended is never
        // queued again by the rule above.
        if (IsFinal(instance.status)) state = Ledger::State::Gone;
        run->Restore(std::move(instance), state);
    }
    if (!run->Record().pUid.empty()) run->link = connection.Find<SubExecution>("where c_uid=?", uid);
    for (LocalVariableInst& variable : connection.Select<LocalVariableInst>("where execution_uid=?", uid))
        run->RestoreVariable(std::move(variable));
    return run;
}

}  // namespace runs
