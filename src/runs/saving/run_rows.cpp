/*
 * Reads runs and parts of them back from their rows, and can mark a stored run as failed. The rows
 * may be split into tables by week, so a lookup first works out the weeks to search and then asks
 * the tables of each. `ReadRun` rebuilds a live run with its instances, waits and variables, and
 * decides which interrupted steps may run again. The other readers return single rows or results
 * without building a run. Outputs pass through `ReadOutput`, because a row may hold an excerpt
 * that is completed from the trigger data.
 */
#include "runs/saving/run_rows.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "runs/live/document.h"
#include "runs/live/run_log.h"
#include "runs/live/search_text.h"
#include "runs/records/delay_appinst_queue.h"
#include "runs/records/excerpt.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

// Statements are cached by their text, so each asks for the same number of uids.
constexpr std::size_t kUidsPerQuery = 64;

// A single uid has a statement of its own; more are asked for in groups of 64. The last group is
// filled up with its last uid: of 70 uids the second query gets six and then the sixth 58 times
// more, which adds no rows to the result.
void AddResults(std::vector<Result>& results, const RunTables& tables, const std::string& project,
                std::span<const std::string_view> uids) {
    const std::size_t count = uids.size() == 1 ? 1 : kUidsPerQuery;
    // The trigger data can be long, so it is fetched only where the output begins with the mark of
    // an excerpt and can't be read without it.
    const std::string sql =
        "select uid, project, status, workflow_output, error, "
        "case substr(workflow_output, 1, ?) when ? then trigger_data else '' end from " +
        tables.Executions() + " where uid " + In(count);
    for (std::size_t first = 0; first < uids.size(); first += count) {
        std::vector<storage::Bound> values = {static_cast<std::int64_t>(kExcerptMark.size()), kExcerptMark};
        for (std::size_t at = first; at < first + count; ++at) values.emplace_back(uids[std::min(at, uids.size() - 1)]);
        for (const auto rows = tables.Run(sql, std::move(values)); rows->Next();) {
            const Status status = ToStatus(rows->Text(2));
            const bool has_answered = !rows->Text(3).empty();
            // The query doesn't filter by project, so a uid of another project is dropped here, as
            // is a run that has neither ended nor answered and isn't stopping.
            if (rows->Text(1) == project && (IsFinal(status) || status == Status::Stopping || has_answered))
                results.push_back({.uid = rows->Text(0),
                                   .status = status,
                                   .output = ReadOutput(rows->Text(5), rows->Text(3)),
                                   .error = rows->Text(4)});
        }
    }
}

// A token begins with the week of its run.
std::optional<AppInst> FindByToken(storage::Connection& connection, const std::string& token) {
    // The default week is searched in any case, after the token's own week if the tables are
    // split. If several rows have the token, the newest counts.
    std::vector<Week> weeks = {Week()};
    if (const auto week = Week::Parse(token.substr(0, Week::kLength)); week && connection.GetSplitting().isInUse)
        weeks.insert(weeks.begin(), *week);
    return FindInWeeks(connection, weeks, {}, [&](const RunTables& tables) {
        return tables.Find<AppInst>("where trigger_token=? and trigger_token<>'' order by id desc limit 1", token);
    });
}

base::Time TimeOf(std::int64_t milliseconds) { return base::Time(std::chrono::milliseconds(milliseconds)); }

// If the machine's clock was set back since, the wait would last longer. What is left of it is known as long as the
// machine runs; after that, only how long it was to be when it was stored.
void RestoreWait(Instance& instance, const DelayAppinstQueue& row) {
    // Say a wait until 12:10 was stored at 12:00, and the clock now shows 11:05 because it was set
    // back. The clock alone would give 65 minutes. On the same boot the stored steady time limits
    // this to what is really left; after a reboot the limit is the original ten minutes, counted
    // from now.
    DueTime due = DueTime::At(TimeOf(row.milliseconds));
    const bool is_known = row.boot == base::BootId();
    const base::SteadyTime latest = is_known ? base::SteadyTime(std::chrono::milliseconds(row.steady))
                                             : base::SteadyNow() + (due.time - row.createAt);
    const bool is_limited = latest < due.steady;
    if (is_limited) due.steady = latest;
    // A deadline at the same moment as the wait is the same wait, so it gets the same limit.
    if (instance.deadline.time == due.time) instance.deadline = due;
    // `delayed` stands for what the table holds. Without its steady part it differs from `until`,
    // so the next save of this instance stores the wait anew with the steady time of this boot.
    instance.until = due;
    // The next process must not grant the whole wait again.
    instance.delayed = is_limited && !is_known ? DueTime{due.time, {}} : due;
}

}  // namespace

std::optional<Execution> ReadExecution(storage::Connection& connection, const std::string& project,
                                       const std::string& uid) {
    auto execution = FindInWeeks(connection, WeeksToSearch(connection, uid), {}, [&](const RunTables& tables) {
        return tables.Find<Execution>("where uid=? and project=?", uid, project);
    });
    if (!execution) return execution;
    // Read from the column as stored, before `ReadOutput` replaces it: an answer without output is
    // stored as a text too and may be empty afterwards.
    execution->hasAnswered = !execution->workflowOutput.empty();
    execution->workflowOutput = ReadOutput(execution->triggerData, std::move(execution->workflowOutput));
    return execution;
}

// Nobody else has the run yet, so it is filled without its lock. The definition is fetched first,
// since the next step moves the execution away.
RunPtr ReadRun(storage::Connection& connection, Execution execution, workflows::Definitions& definitions) {
    workflows::DefinitionPtr definition = definitions.Get(execution.apps);
    const auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    const std::string& uid = run->Uid();
    run->RestoreSelf();
    const RunTables tables = TablesOfStoredRun(connection, run->Record().project, uid);
    run->storedIn = tables.GetWeek();
    // The order matters: a gateway's branches are tied to its newest pass restored so far, so each
    // pass must come before its own branches and after those of the pass before.
    const auto rows = tables.Select<AppInst>("where execution_uid=? order by id", uid);
    std::map<std::tuple<std::string, std::int64_t, std::int64_t>, DelayAppinstQueue> delays;  // by their instances
    for (DelayAppinstQueue& delay : connection.Select<DelayAppinstQueue>("where execution_uid=?", uid)) {
        std::tuple key(delay.appInstId, delay.index, delay.loopIndex);
        delays.try_emplace(std::move(key), std::move(delay));
    }
    for (const AppInst& row : rows) {
        Instance instance{.node = run->Definition().Find(row.nodeId),
                          .index = static_cast<int>(row.index),
                          .loopIndex = static_cast<int>(row.loopIndex),
                          .status = ToStatus(row.status),
                          .tries = static_cast<int>(row.tries),
                          .deadline = DueTime::At(TimeOf(row.deadline)),
                          .triggerToken = row.triggerToken,
                          .triggerData = row.triggerData,
                          .answered = row.answered};
        // Without a node the instance can't take part in the run. It is logged and left out, and
        // the rest of the run is still restored.
        if (instance.node == workflows::Definition::kUnknown) {
            WorkflowError(uid, "the stored instance of node {} belongs to no node of the document", row.nodeId);
            continue;
        }
        if (!row.eventGatewayInstid.empty()) {
            // Its newest pass so far: the branches of each are stored behind it.
            const int gateway = run->Definition().Find(row.eventGatewayInstid);
            if (gateway != workflows::Definition::kUnknown)
                instance.gateway = run->NewestAt(gateway, row.eventGatewayIndex);
        }
        // Comes after the deadline is set, because `RestoreWait` may replace that too.
        if (const auto delay = delays.find({row.nodeId, row.index, row.loopIndex}); delay != delays.end())
            RestoreWait(instance, delay->second);
        TakeRuntime(row.apps, run->Record().triggerData, instance);
        if (run->NodeOf(instance).isInLoop) run->loopBytes += SizeOf(instance);
        auto state = static_cast<Ledger::State>(row.state);
        // A step without external effects may simply run again, and so may one whose work is done (`BaseApp::Keep`) or
        // that goes on after a wait; one that was stopped while it ran is over.
        if (state == Ledger::State::Running &&
            (run->NodeOf(instance).type->effect != "outside" || instance.deadline.IsSet()))
            state = Ledger::State::Queued;
        // Must follow the step above: a row with a final status that was still stored as running
        // would otherwise be queued and run again.
        if (IsFinal(instance.status)) state = Ledger::State::Gone;
        run->Restore(std::move(instance), state);
    }
    // Only a run with a parent has such a row, so others are spared the query.
    if (!run->Record().pUid.empty()) run->link = connection.Find<SubExecution>("where c_uid=?", uid);
    for (LocalVariableInst& variable : connection.Select<LocalVariableInst>("where execution_uid=?", uid))
        run->RestoreVariable(std::move(variable));
    return run;
}

std::optional<AppInst> ReadInstance(storage::Connection& connection, const InstanceKey& key) {
    return FindInWeeks(
        connection, WeeksToSearch(connection, key.executionUid), key.project, [&](const RunTables& tables) {
            return tables.Find<AppInst>("where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                                        key.executionUid, key.nodeId, key.index, key.loopIndex);
        });
}

std::optional<SubExecution> ReadLink(storage::Connection& connection, const InstanceKey& parent) {
    return connection.Find<SubExecution>("where p_uid=? and p_node_id=? and p_index=? and p_loop_index=?",
                                         parent.executionUid, parent.nodeId, parent.index, parent.loopIndex);
}

// Groups the uids by week, so that the tables of a week are asked once for all of them. A uid that
// may be in several weeks is looked for in each. The results come in no promised order, and a uid
// without a result is simply missing. The groups point into `uids` and don't outlive the call.
std::vector<Result> ReadResults(storage::Connection& connection, const std::string& project,
                                std::span<const std::string> uids) {
    std::map<Week, std::vector<std::string_view>> by_week;
    for (const std::string& uid : uids)
        for (const Week week : WeeksToSearch(connection, uid)) by_week[week].push_back(uid);
    std::vector<Result> results;
    for (const auto& [week, some] : by_week)
        ForEachWeek(connection, {week}, project,
                    [&](const RunTables& tables) { AddResults(results, tables, project, some); });
    return results;
}

// A token doesn't tell its project, so the databases are asked in turn. A hit ends the search even
// if an earlier database was down. A miss counts as one only if all could be asked; otherwise
// `Runs::Answer` would report a waiting instance as nonexistent.
std::optional<InstanceKey> FindWaiting(storage::Databases& databases, const std::string& token) {
    std::exception_ptr outage;
    for (storage::Database* database : databases.All()) {
        try {
            const auto row =
                database->Read([&](storage::Connection& connection) { return FindByToken(connection, token); });
            if (row) return InstanceKey{row->project, row->executionUid, row->nodeId, row->index, row->loopIndex};
        } catch (const storage::Unavailable&) {
            outage = std::current_exception();
        }
    }
    // The row may be in the database that is unreachable.
    if (outage) std::rethrow_exception(outage);
    return std::nullopt;
}

// Ends a run through its rows alone, without a live run. False means that the run isn't there or
// has already ended, so a stored end is not overwritten.
bool FailRows(storage::Connection& connection, const std::string& project, const std::string& uid,
              const std::string& reason) {
    std::optional<Execution> execution = ReadExecution(connection, project, uid);
    if (!execution || IsFinal(ToStatus(execution->status))) return false;
    execution->status = Text(Status::Error);
    // On SQLite the SearchIndex writes it, together with its index.
    const std::string search_text = connection.IsSqlite() ? "" : ExtractSearchText(*execution);
    const RunTables tables = TablesOfStoredRun(connection, project, uid);
    tables.Update<Execution>("status=?, error=?, end_at=?, search_text=? where uid=?", execution->status, reason,
                             base::TimeText(base::Now()), search_text, uid);
    // Only instances that were still to do or under way are stopped; those that have ended keep
    // their status.
    tables.Update<AppInst>("status=? where execution_uid=? and status in (?,?)", Text(Status::Stop), uid,
                           Text(Status::Todo), Text(Status::Doing));
    // Its waits go as well, so that none is left for a run that has ended.
    connection.Delete<DelayAppinstQueue>("where execution_uid=?", uid);
    return true;
}

}  // namespace runs
