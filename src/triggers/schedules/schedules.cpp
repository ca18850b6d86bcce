/*
 * Keeps one row for each workflow that starts by the clock, and turns the rows in force into tasks
 * of the scheduler. Write stores the row together with the workflow; Follow and Sync then compare
 * the stored rows with `followed_` and add or delete tasks. A task that falls due goes to
 * StartRun, which stores a log row along with the run, and the unique key of that row lets only
 * one process succeed. Failures that may pass come back through a task of their own.
 */
#include "triggers/schedules/schedules.h"

#include <algorithm>
#include <vector>

#include "accounts/projects/project.h"
#include "base/error.h"
#include "base/log/log.h"
#include "runs/records/run_tables.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;

constexpr auto kMaxDelay = 1h;  // how long a due time that has passed without a run may still get one
constexpr auto kRetry = 10s;

// Whole seconds are the unit in which `since` and `due` are stored and read back.
Moment Now() { return std::chrono::floor<std::chrono::seconds>(base::Now()); }

DueTimes TimesOf(const Schedule& schedule) {
    return [schedule](Moment moment) { return NextDue(schedule, moment, LocalZone); };
}

bool IsScheduled(const std::optional<workflows::Workflow>& workflow) {
    return workflow && StartsByTheClock(workflow->triggerApp);
}

// An old document that is being switched off may have none.
bool HasExpression(const workflows::Workflow& workflow, const std::optional<workflows::WorkflowData>& document) try {
    return document && !GetCrontabExpression(workflow, *document).empty();
} catch (const base::Error&) {
    // An expression that can't be read counts as none, so Write leaves out the row instead of
    // failing.
    return false;
}

std::string TaskName(std::int64_t workflow_id) { return std::to_string(workflow_id); }

// This process may not have heard of a change yet. A due time from before the change still counts.
bool IsInForce(storage::Connection& main, const CrontabLog& row) {
    static const std::string where =
        "where workflow_id=? and exists (select 1 from workflow where id=? and enabled=?) and not (" +
        accounts::IsDeserted("crontab.project") + ")";
    const auto stored = main.Find<Crontab>(where, row.workflowId, row.workflowId, true);
    // Say the schedule was changed at 12:00, which is now `since`. A task with the old expression
    // may still start its run of 11:59 or 12:00, but not that of 12:01, because the new schedule
    // counts the due times after `since`.
    return stored && (stored->cron == row.cron || row.due <= stored->since);
}

// Undoes the start of a run whose next due time has come.
struct Overtaken {};

// Whether the next due time has come while this one waited, for example for the database: then only that one counts. A
// schedule for each second may be a second late.
bool IsOvertaken(const CrontabLog& row) {
    const Moment due{std::chrono::seconds(row.due)};
    const auto next = NextDue(ParseSchedule(row.cron), due, LocalZone);
    // With a schedule for each second, the run of 12:00:00 may still start at 12:00:01, though the
    // next one is due, but not at 12:00:02. With one for each minute it is dropped from 12:01:00
    // on.
    return next && *next <= Now() && Now() - due > 1s;
}

// The log lies in the project's database, so whoever sees its row sees the run, too. Without shards, the schedule is
// read in the same transaction.
void WriteLog(storage::Database& main, storage::Connection& connection, CrontabLog row) {
    // Throwing, rather than returning, is what keeps the run from being stored. StartRun takes
    // kNotExist as a schedule that is no longer in force.
    if (!main.Read([&](storage::Connection& in_main) { return IsInForce(in_main, row); }))
        throw base::Error(base::codes::kNotExist, std::string(storage::kNoRow));
    // Fails with DuplicateKey if another process has logged this due time.
    connection.Insert(row);
    // Comes last, so that the time spent waiting for the read and the insert counts as well.
    if (IsOvertaken(row)) throw Overtaken();
}

void CleanLogIn(storage::Database& database, const std::stop_token& stop) {
    // Goes through the log in pages of 100. `last` also moves past rows that are kept, otherwise a
    // page full of them would be read again and again.
    for (std::int64_t last = 0; !stop.stop_requested();) {
        std::vector<CrontabLog> rows = database.Read([&](storage::Connection& connection) {
            return connection.Select<CrontabLog>(
                "where id>? and create_at<? and not exists (select 1 from execution where uid=execution_uid) "
                "order by id limit 100",
                last, base::Now() - 24h);
        });
        if (rows.empty()) return;
        last = rows.back().id;
        // The query saw only the runs in this database. With splitting in use a run may lie
        // elsewhere, so a row stays as long as LocateRun finds its run.
        if (database.GetSplitting().isInUse)
            std::erase_if(rows, [&](const CrontabLog& row) {
                return database.Read([&](storage::Connection& connection) {
                    return runs::LocateRun(connection, {}, row.executionUid).has_value();
                });
            });
        database.Write([&](storage::Connection& connection) {
            for (const CrontabLog& row : rows) connection.Delete<CrontabLog>("where id=?", row.id);
        });
    }
}

}  // namespace

// NextDue looks for moments after the given one, so the result lies 1 s before the due time that
// shall still count. For a daily schedule at 12:00 and a restart at 12:10, the search begins at
// 11:10, finds 12:00 and gives 11:59:59. At 13:00 it begins at 12:00 and finds nothing up to now,
// so the result is `now` and the noon is lost.
Moment AfterRestart(const Schedule& schedule, Moment since, Moment now, const Zone& zone) {
    const auto next = NextDue(schedule, now, zone);
    if (next && *next - now <= 1min) return now;
    Moment result = now;
    // `since` is the lower bound, so that nothing from before the schedule was in force counts.
    // Each further hit replaces the one before, which leaves the last.
    for (auto due = NextDue(schedule, std::max(since, now - kMaxDelay), zone); due && *due <= now;
         due = NextDue(schedule, *due, zone))
        result = *due - 1s;
    return result;
}

void Schedules::Check(workflows::Change& change) {
    if (!IsScheduled(change.after)) return;
    const std::string expression =
        GetCrontabExpression(*change.after, change.document.value_or(workflows::WorkflowData()));
    if (change.after->triggerApp == "crontab") return CheckCrontab(expression);
    // Feeds are read at any time that the scheduler understands.
    try {
        // Parsed only for its error, which is turned into one about invalid input.
        ParseSchedule(expression);
    } catch (const base::Error& error) {
        base::ThrowInvalid(error.what(), base::OnPages("error.schedule"));
    }
}

void Schedules::Write(storage::Connection& connection, const workflows::Change& change) {
    // Read before it is deleted, because its `since` may be carried over below.
    const auto old = connection.Find<Crontab>("where workflow_id=?", change.Id());
    // Deleting first also serves workflows that are gone or no longer start by the clock. For the
    // others, the unique index on the workflow would refuse a second row.
    connection.Delete<Crontab>("where workflow_id=?", change.Id());
    // HasExpression also makes sure that there is a document, which is dereferenced below.
    if (!IsScheduled(change.after) || !HasExpression(*change.after, change.document)) return;

    const workflows::Workflow& workflow = *change.after;
    // `since` is now unless the old row says otherwise, so a schedule that was changed or switched
    // on again doesn't make up for earlier due times.
    Crontab row{.workflowId = workflow.id,
                .name = workflow.name,
                .project = workflow.project,
                .user = workflow.user,
                .enabled = workflow.enabled,
                .cron = GetCrontabExpression(workflow, *change.document),
                .since = Now().time_since_epoch().count()};
    // An unchanged schedule keeps the due times that haven't started their runs yet.
    if (old && old->enabled && old->cron == row.cron) row.since = old->since;
    connection.Insert(row);
}

void Schedules::Follow(const workflows::Change& change) {
    // `before` matters on its own: a workflow that no longer starts by the clock must lose its
    // task.
    if (IsScheduled(change.before) || IsScheduled(change.after)) Sync();
}

void Schedules::Start(Scheduler& scheduler) {
    const std::lock_guard lock(mutex_);
    scheduler_ = &scheduler;
    // Done under the lock, so that no Sync can add the tasks first, without the rules for a
    // restart.
    FollowRows(After::Restart);
}

void Schedules::Sync() {
    const std::lock_guard lock(mutex_);
    if (scheduler_) FollowRows(After::Change);
}

void Schedules::FollowRows(After what) {
    const auto [rows, paused] = databases_.Main().Read([](storage::Connection& connection) {
        // Sorted, because binary_search below needs it.
        static const std::string of_deserted = "select workflow_id from crontab where " +
                                               accounts::IsDeserted("crontab.project") + " order by workflow_id";
        return std::pair(
            connection.Select<Crontab>("where enabled=? and workflow_id in (select id from workflow where enabled=?)",
                                       true, true),
            connection.List<std::int64_t>(of_deserted));
    });
    std::set<std::int64_t> wanted;
    for (Crontab row : rows) {
        // Not being in `wanted`, a paused workflow loses its task at the end.
        if (std::ranges::binary_search(paused, row.workflowId)) continue;
        wanted.insert(row.workflowId);
        if (const auto known = followed_.find(row.workflowId); known != followed_.end() && known->second == row.cron)
            continue;
        // Must come before AddTask, which counts from the `since` that this moves to now.
        if (paused_.contains(row.workflowId)) EndPause(row);
        AddTask(row, what);
        // Noted even if AddTask could only log an error, so a bad expression isn't tried and
        // logged again at each Sync.
        followed_[row.workflowId] = row.cron;
    }
    // Replaced only now, as the loop needs the paused workflows of the last look.
    paused_ = {paused.begin(), paused.end()};
    std::erase_if(followed_, [&](const auto& known) {
        if (wanted.contains(known.first)) return false;
        scheduler_->DeleteTask(TaskName(known.first));
        base::log::Info("delete crontab task, workflow id:{}", known.first);
        return true;
    });
}

// What fell due meanwhile isn't made up for, not even after a restart.
void Schedules::EndPause(Crontab& row) {
    // Changed in the caller's row for AddTask, and in the database for later restarts.
    row.since = Now().time_since_epoch().count();
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<Crontab>("since=? where workflow_id=?", row.since, row.workflowId);
    });
}

void Schedules::AddTask(const Crontab& row, After what) try {
    const Schedule schedule = ParseSchedule(row.cron);
    Moment since{std::chrono::seconds(row.since)};
    if (what == After::Restart) since = AfterRestart(schedule, since, Now(), LocalZone);
    // The task keeps its own copy of the row, whose expression IsInForce later compares with the
    // stored one.
    scheduler_->AddTask(
        TaskName(row.workflowId), TimesOf(schedule), [this, row](Moment due) { StartRun(row, due); }, since);
    base::log::Info("[crontab] create or update timer workflow success, Id:{}, Name:{} expression:{}, crontab success",
                    row.workflowId, row.name, row.cron);
} catch (const base::Error& error) {
    base::log::Error("[crontab] create or update timer workflow error:{} {} {}", row.workflowId, row.name,
                     error.what());
}

void Schedules::StartRun(const Crontab& schedule, Moment due, bool is_retry) {
    const std::int64_t workflow_id = schedule.workflowId;
    CrontabLog row{.workflowId = workflow_id, .due = due.time_since_epoch().count(), .cron = schedule.cron};
    try {
        const std::string started = runs_.CreateExecutionTask(
            workflow_id, "",
            [&](storage::Connection& connection, const std::string& uid) {
                row.executionUid = uid;
                WriteLog(databases_.Main(), connection, row);
            },
            runs::IfUnclear::KeepIt);
        // Skipped because a run is still open: this due time is not caught up later.
        if (started.empty())
            databases_.OfProject(schedule.project).Write([&](storage::Connection& connection) {
                // There is no run, but the row still keeps other processes from starting one for
                // this due time.
                WriteLog(databases_.Main(), connection, row);
            });
    } catch (const storage::DuplicateKey&) {
        base::log::Info("[crontab] workflow {} has had its run of {}", workflow_id, base::TimeText(due));
    } catch (const Overtaken&) {
        base::log::Warning("[crontab] workflow {} can't start its run of {}: its next due time has come", workflow_id,
                           base::TimeText(due));
    } catch (const runs::ServerEnds&) {
        base::log::Warning("[crontab] workflow {} can't start its run of {}: the server is ending", workflow_id,
                           base::TimeText(due));
    } catch (const base::Error& error) {
        if (error.Code() == base::codes::kNotExist) {
            base::log::Info("[crontab] workflow {} was changed, paused, switched off or deleted as it fell due",
                            workflow_id);
            return;
        }
        // A workflow that is refused now will be refused again.
        const bool tries_again = error.Code() != base::codes::kInvalidParams &&
                                 AfterRestart(ParseSchedule(schedule.cron), due - 1s, Now() + kRetry, LocalZone) < due;
        // Once for each due time: an outage may last for hundreds of them.
        if (!is_retry || !tries_again)
            base::log::Error("[crontab] workflow {} can't start its run of {}{}: {} {}", workflow_id,
                             base::TimeText(due), tries_again ? " yet" : "", error.what(), error.Cause());
        if (tries_again) TryAgain(schedule, due);
    }
}

// The database was full or out of reach.
void Schedules::TryAgain(const Crontab& schedule, Moment due) {
    // With the due time in it, the name differs from that of the workflow's own task and from
    // tries for other due times, so none replaces another.
    const std::string name = fmt::format("{} of {}", schedule.workflowId, due.time_since_epoch().count());
    const Moment then = Now() + kRetry;
    scheduler_->AddTask(
        name, [then](Moment moment) { return moment < then ? std::optional(then) : std::nullopt; },
        [this, name, schedule, due](Moment) {
            // Must come before StartRun, which may add the next try under the same name; deleting
            // afterwards would remove that one.
            scheduler_->DeleteTask(name);
            StartRun(schedule, due, true);
        });
}

void Schedules::CleanLog(const std::stop_token& stop) {
    for (storage::Database* database : databases_.All()) {
        // Caught for each database, so that one out of reach doesn't keep the others from being
        // cleaned.
        try {
            CleanLogIn(*database, stop);
        } catch (const storage::Unavailable& error) {
            base::log::Error("[crontab] the log can't be cleaned: {}", error.Cause());
        }
    }
}

}  // namespace triggers
