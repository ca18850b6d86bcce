/*
 * Turns a run's unsaved changes into rows and writes them in one transaction. The constructor,
 * under the run's lock, takes the changes out of the run and builds the rows, so that `Write`
 * needs no lock on the run and can be repeated. `Write` first passes the fence, a counter in the
 * run's row in `open_run` that shows whether this process still owns the run and whether an
 * earlier try was committed. Then come the rows, the nodes' own writes, the observers and the
 * closing writes. Afterwards `Confirm` or `PutBack` brings the run in line with the outcome.
 */
#include "runs/saving/changes.h"

#include <algorithm>
#include <utility>

#include "base/text/characters.h"
#include "runs/live/document.h"
#include "runs/live/search_text.h"
#include "runs/records/excerpt.h"
#include "runs/records/execution_rows.h"
#include "runs/records/open_run_rows.h"
#include "runs/saving/run_rows.h"

namespace runs {
namespace {

// Rounded up, so that a wait read back doesn't end early: 1.2 ms becomes 2.
std::int64_t Milliseconds(base::SteadyTime time) {
    return std::chrono::ceil<std::chrono::milliseconds>(time).time_since_epoch().count();
}

std::int64_t CeilSeconds(base::Time time) {
    return std::chrono::ceil<std::chrono::seconds>(time).time_since_epoch().count();
}

}  // namespace

// A node's own write or an observer may touch any table, so one of either is enough to make this
// false.
bool Changes::OnlyInserts() const {
    return insert_ && !had_open_row_ && !keeps_open_row_ && changed_instances_.empty() && delays_.empty() &&
           variables_.empty() && taken_.nodeWrites.empty() && cancellations_.empty();
}

// An estimate from the long texts alone, with the limit at 1,048,576 bytes. An insert with 600,000
// bytes of output and 500,000 of `apps` is large. An output that is replaced in the row doesn't
// count.
bool Changes::AreLarge() const {
    constexpr std::size_t kLarge = 1 << 20;
    std::size_t bytes = stored_output_ ? 0 : execution_.workflowOutput.size();
    if (insert_) bytes += execution_.triggerData.size() + execution_.apps.size();
    for (const auto* rows : {&new_instances_, &changed_instances_})
        for (const AppInst& row : *rows) bytes += row.apps.size() + row.triggerData.size();
    return bytes >= kLarge;
}

// Members are initialized in the order of their declaration, so `HasUnsaved` and the state of the
// open row are read before the exchange empties the run's list. What changes in the run from then
// on belongs to the next save.
Changes::Changes(Run& run, base::UidGenerator& uids, bool is_sqlite)
    : then(run.saves.Begin()),
      is_empty_(!run.HasUnsaved()),
      stored_in_(run.storedIn),
      open_(run.OpenRecord()),
      had_open_row_(run.openRow.exists),
      keeps_open_row_(run.NeedsOpenRow()),
      deletes_signals_(run.openRow.appliedSignals > run.openRow.deletedSignals),
      taken_(std::exchange(run.unsaved, {})) {
    // The whole record is built only when its row is written or a closing write receives it. The
    // uid is needed in any case, to find the rows of variables.
    if (taken_.record || !taken_.closingWrites.empty()) execution_ = run.CurrentRecord();
    else execution_.uid = run.Uid();
    if (taken_.record) {
        // The trigger data may be what is too large.
        if (run.refusals > 0) execution_.triggerData.clear();
        if (run.IsFast()) {
            workflows::WorkflowData document = Document(Passes(run), kAllOutputs).document;
            document.triggerData.clear();  // the row has them
            execution_.apps = json::Text(json::ToValue(document));
        } else if (IsFinal(run.status)) {
            const Passes passes(run);
            execution_.searchText = ExtractSearchText(execution_, &passes);
            if (is_sqlite) execution_.searchText = base::WithSpreadCharacters(execution_.searchText);
        }
        if (is_sqlite) stored_output_ = StoredOutput(execution_);
        // `ReadExecution` takes a non-empty column as the sign that the run has answered, so an
        // answer without output needs a text of its own in the row.
        if (run.hasAnswered && run.output.empty() && !IsFinal(run.status)) stored_output_ = StoredEmptyOutput();
        // The run counts as stored from here on, before anything is written. `PutBack` reverses
        // this if the insert fails for good.
        insert_ = !std::exchange(run.isStored, true);
        update_ = !insert_;
    }
    // A cluster is upgraded process by process, and an older one that takes the run over must find all in its rows.
    const bool has_excerpts = (is_sqlite || IsFinal(run.status)) && run.refusals == 0;
    // Points into the run, so it is used only in this constructor, while the run is locked. Null
    // means that no excerpts are made.
    const std::string* const data = has_excerpts ? &run.Record().triggerData : nullptr;
    new_instances_.reserve(taken_.instances.size());
    for (const std::size_t number : taken_.instances) TakeInstance(run, number, data, uids);
    for (const std::string& name : taken_.variables) variables_.push_back(run.Variables().at(name));
    for (const auto& [number, reason] : taken_.cancelled) {
        const Instance& instance = run.At(number);
        cancellations_.push_back({run.KeyOf(instance), run.NodeOf(instance).app->template_, reason});
    }
}

// Besides building the row, this marks the instance as stored and unchanged and its wake-up time
// as written, all ahead of the transaction. `PutBack` has what it needs to undo that.
void Changes::TakeInstance(Run& run, std::size_t number, const std::string* data, base::UidGenerator& uids) {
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
                .apps = StoredRuntime(run, instance, data),
                .status = std::string(Text(instance.status)),
                .errorStatus = ErrorStatusOf(run, instance),
                .state = static_cast<std::int64_t>(state),
                .tries = instance.tries,
                .deadline = instance.deadline.time.time_since_epoch().count(),
                .executeIp = run.Record().executeIp,
                .triggerData = instance.triggerData,
                .answered = instance.answered,
                .triggerToken = instance.triggerToken,
                .cost = instance.Cost()};

    // An instance that was woken keeps its wake-up time until it ends: after a crash it must not wait a second time.
    const DueTime until = state == Ledger::State::Gone ? DueTime{} : instance.until;
    // `delayed` is the wake-up time that the table holds. When an instance that waited until 10:00
    // ends, `until` is unset here and `delayed` is still 10:00, so the entry leads to a delete
    // without an insert. The steady time and the boot id are stored for `RestoreWait`.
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
                                   .ts = CeilSeconds(until.time),
                                   .milliseconds = until.time.time_since_epoch().count(),
                                   .steady = Milliseconds(until.steady),
                                   .boot = base::BootId()},
                           .before = instance.delayed,
                           .after = until});
        instance.delayed = until;
    }
    instance.changed = false;
    // A stored instance is found by its key, so only a new row gets a uid, a name and its gateway.
    if (instance.stored) return changed_instances_.push_back(std::move(row));

    instance.stored = true;
    row.uid = uids.GenerateUid();
    row.name = app.name;
    if (instance.gateway >= 0) {
        const Instance& gateway = run.At(static_cast<std::size_t>(instance.gateway));
        row.eventGatewayInstid = run.NodeOf(gateway).app->instId;
        row.eventGatewayIndex = gateway.index;
    }
    new_instances_.push_back(std::move(row));
    // Remembered by number, since `PutBack` must make exactly these count as not stored.
    new_.push_back(number);
}

// Follows what the transaction did: a new row and a raised one both hold the fence of `open_` plus
// one, say 5 after 4. The next save looks for that number, so with the 4 left in memory it would
// not find its row.
void Changes::Confirm(Run& run) const {
    if (is_empty_) return;
    run.openRow.exists = keeps_open_row_;
    run.openRow.fence = open_.fence + 1;
    run.openRow.deletedSignals = open_.signals;
    if (keeps_open_row_) run.openRow.savedAt = base::SteadyNow();
}

// The nodes' own writes are discarded together with their results.
void Changes::PutBack(Run& run) const {
    run.saves.PutBack(then);
    run.isStored = run.isStored && !insert_;
    run.unsaved.record = run.unsaved.record || taken_.record;
    // What was taken is older than what the run has gathered since, so it goes to the front and
    // the order of the changes is kept.
    const auto put_back = [](auto& list, const auto& taken) { list.insert(list.begin(), taken.begin(), taken.end()); };
    put_back(run.unsaved.closingWrites, taken_.closingWrites);
    put_back(run.unsaved.cancelled, taken_.cancelled);
    put_back(run.unsaved.variables, taken_.variables);
    for (const std::size_t number : taken_.instances) run.Change(number);
    for (const std::size_t number : new_) run.At(number).stored = false;
    // With the earlier time back in place, the next save sees the difference again and deletes the
    // old row.
    for (const Delay& delay : delays_) run.At(delay.instance).delayed = delay.before;
}

void Changes::Write(storage::Connection& connection, const Observers& observers, bool again) {
    // The same object is written again on another try, so signals found by the last one must go.
    unreadSignals.clear();
    if (!PassFence(connection, again)) return;
    WriteRows(connection);
    for (const runs::Write& write : taken_.nodeWrites) write(connection);
    for (const Cancellation& cancellation : cancellations_)
        for (Observer* observer : observers.All()) observer->Cancelled(connection, cancellation);
    for (const ClosingWrite& write : taken_.closingWrites) write(connection, execution_);
}

// The first statement of every save. False when an earlier try of this one was committed.
bool Changes::PassFence(storage::Connection& connection, bool again) {
    // A run that goes on raises the fence of its row, and one that needs the row no longer deletes
    // it. Both fail if the row has passed to another owner, before anything else is written.
    if (had_open_row_) return keeps_open_row_ ? RaiseFence(connection, again) : DeleteOpenRow(connection, again);
    // Unlike a read, an update waits for a commit that is still under way.
    if (again && insert_ && TouchExecution(connection)) return false;
    if (keeps_open_row_) {
        OpenRun row = open_;
        ++row.fence;
        if (row.owner == 0) row.due = OpenRun::kAtOnce;
        connection.Insert(row);
    }
    return true;
}

// Sets the uid to itself, so nothing changes and the count tells whether the row is there. A
// missing table means that the insert was not committed.
bool Changes::TouchExecution(storage::Connection& connection) const try {
    return TablesIn(connection).Update<Execution>("uid=uid where uid=?", execution_.uid) > 0;
} catch (const storage::NoSuchTable&) {
    return false;
}

// Say `open_` has fence 4 and signals 7. Normally the first update matches and makes the fence 5.
// If a signal has arrived meanwhile, the row has 8: the signals are read for the caller and the
// second update uses 8 with the same fence. A fence of 5 on another try means that the earlier one
// was committed. Any other fence ends in `Fenced`.
bool Changes::RaiseFence(storage::Connection& connection, bool again) {
    constexpr std::string_view kRaise = "fence=fence+1, frees=0 where uid=? and owner=? and fence=? and signals=?";
    if (connection.Update<OpenRun>(kRaise, open_.uid, open_.owner, open_.fence, open_.signals) == 0) {
        // Locks the row as well, so what is read next still holds at the second update.
        if (!LockOwned(connection, open_.uid, open_.owner)) throw Fenced();
        const OpenRun row = connection.Find<OpenRun>("where uid=?", open_.uid).value();
        unreadSignals = ReadSignals(connection, open_.uid);
        if (again && row.fence == open_.fence + 1) return false;
        if (connection.Update<OpenRun>(kRaise, open_.uid, open_.owner, open_.fence, row.signals) == 0) throw Fenced();
    }
    // Goes up to the number known when the changes were taken. Signals that came later stay for
    // the owner to apply.
    if (deletes_signals_) connection.Delete<RunSignal>("where uid=? and number<=?", open_.uid, open_.signals);
    return true;
}

bool Changes::DeleteOpenRow(storage::Connection& connection, bool again) {
    if (DeleteOpenRun(connection, open_)) return true;
    // After a commit the row is gone and its fence can't be asked, so the end time and status of
    // the stored run show whether the earlier try got through.
    const std::optional<Execution> stored = again ? ReadExecution(connection, open_.project, open_.uid) : std::nullopt;
    if (stored && stored->endAt == execution_.endAt && stored->status == execution_.status) return false;
    // A "fast" run can't continue anywhere else, even if another process has declared it lost.
    if (open_.fast) return true;
    throw Fenced();
}

// A stored run stays in its week. One without rows gets its week from the connection and its uid.
RunTables Changes::TablesIn(storage::Connection& connection) const {
    return {connection, stored_in_ ? *stored_in_ : WeekForNewRun(connection, open_.uid), open_.project};
}

void Changes::WriteExecution(const RunTables& tables) {
    // The nodes' own writes and another try get the output itself.
    const auto swap = [this] {
        if (stored_output_) std::swap(execution_.workflowOutput, *stored_output_);
    };
    swap();
    // A shared pointer calls its deleter even for null, so the output is swapped back on every way
    // out, also when a statement throws.
    const std::shared_ptr<void> swap_back(nullptr, [&](void*) { swap(); });
    if (insert_) {
        execution_.id = 0;
        tables.Append(execution_);
    } else if (update_) {
        UpdateExecution(tables, execution_);
    }
}

void Changes::WriteRows(storage::Connection& connection) {
    const RunTables tables = TablesIn(connection);
    constexpr std::string_view kDelay = "where execution_uid=? and app_inst_id=? and `index`=? and loop_index=?";
    WriteExecution(tables);
    for (AppInst& row : new_instances_) {
        row.id = 0;
        tables.Append(row);
    }
    for (const AppInst& row : changed_instances_)
        tables.Save(row, "where execution_uid=? and node_id=? and `index`=? and loop_index=?", row.executionUid,
                    row.nodeId, row.index, row.loopIndex);
    // A wait is never updated in place. A first wait is one insert, a move from 10:00 to 10:05 is
    // a delete and an insert, and an end is one delete.
    for (Delay& delay : delays_) {
        DelayAppinstQueue& row = delay.row;
        if (delay.before.IsSet())
            connection.Delete<DelayAppinstQueue>(kDelay, row.executionUid, row.appInstId, row.index, row.loopIndex);
        row.id = 0;
        if (delay.after.IsSet()) connection.Insert(row);
    }
    // The insert runs only when no row of this run has the variable's name.
    for (LocalVariableInst& variable : variables_) {
        if (connection.Update<LocalVariableInst>("variable_value=? where execution_uid=? and variable_name=?",
                                                 variable.variableValue, execution_.uid, variable.variableName) > 0)
            continue;
        variable.id = 0;
        connection.Insert(variable);
    }
}

}  // namespace runs
