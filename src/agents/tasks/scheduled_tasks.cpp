/*
 * Keeps scheduled tasks and their runs, and settles who carries out a due time. The task's
 * next_run_at decides: a claim or a skip applies only while it still has the value that the caller
 * saw, and moves it on in the same write, so of several that found a task due one wins. A run then
 * begins as running or skipped, may get a session, and is finished once. Its result is copied to
 * the task, so lists needn't look at runs. A next_run_at of 0 means that nothing is planned, be
 * the task paused or at its end.
 */
#include "agents/tasks/scheduled_tasks.h"

#include <algorithm>

#include "base/error.h"
#include "base/log/log.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

using storage::Connection;
using triggers::Moment;
using Run = AgentScheduledTaskRun;

constexpr std::size_t kMaxError = 900;
// Why the server has paused a task. It holds until somebody switches the task on again.
constexpr std::string_view kPauses[] = {"schedule_agent_deleted_paused", "schedule_run_failed_member"};
// By which a clock may have been ahead at the last run. A larger difference is a mistake that was put right since.
constexpr std::chrono::seconds kMaxClockDifference = std::chrono::days(1);
// Whoever begins a run locks its task's row first, and then sees all runs before it.
constexpr auto kRunIsolation = storage::Isolation::ReadCommitted;

std::int64_t SecondsOf(Moment moment) { return moment.time_since_epoch().count(); }

// The first due time that nobody has taken. Whoever took the last one may have a clock that is ahead, or the clock was
// set back since.
std::int64_t NextRunOf(const AgentScheduledTask& task, Moment now) try {
    const Moment due{std::chrono::seconds(task.nextRunAt)};
    const Moment last{std::chrono::seconds(task.lastRunAt)};
    // A planned time that lies ahead counts as taken: with 12:00 planned and a clock at 11:59, the
    // search starts from 12:00. Who wants it considered again must set it to 0, as PlannedAnew
    // does.
    now = std::max(now, due);
    const triggers::CalendarSpec spec = BuildSpec(task);
    // One at intervals would stand still meanwhile, and nobody misses a run at its hour.
    const bool is_at_intervals = spec.kind == triggers::CalendarSpec::Kind::Interval;
    // For an interval of 10 minutes the limit is 10 minutes. A last run 5 minutes ahead of the
    // clock is then counted from, while one 3 hours ahead is ignored. For a daily task the limit
    // is a day, so 3 hours ahead still counts. A last run in the past passes the test too, but max
    // keeps now.
    const auto difference = is_at_intervals ? std::min(spec.interval, kMaxClockDifference) : kMaxClockDifference;
    if (last - now < difference) now = std::max(now, last);
    const auto next = triggers::Next(spec, now, triggers::LocalZone);
    // There may be no further time, as for a single run that is over.
    return next ? SecondsOf(*next) : 0;
} catch (const base::Error& error) {
    // One schedule that can't be read must not stop a caller that goes through many tasks. With 0
    // it is no longer found as due.
    base::log::Error("[agenttask] task {} invalid schedule: {}", task.uid, error.what());
    return 0;
}

// The first due time from now on, whatever was planned.
std::int64_t PlannedAnew(AgentScheduledTask task, Moment now) {
    // Changes the copy alone. The last run still counts, so a time that was already taken isn't
    // planned again because of a clock that is behind.
    task.nextRunAt = 0;
    return NextRunOf(task, now);
}

std::optional<AgentScheduledTask> Find(Connection& connection, const std::string& uid) {
    return connection.Find<AgentScheduledTask>("where uid=?", uid);
}

// A size out of range gives 20 and not the nearest bound: 500 becomes 20, not 200.
std::int64_t SizeOf(std::int64_t page_size) { return page_size >= 1 && page_size <= 200 ? page_size : 20; }
// Pages count from 1: page 3 of 20 starts at 40, and page 0 gives the first one. The upper bound
// keeps the product within 64 bits.
std::int64_t OffsetOf(std::int64_t page, std::int64_t page_size) {
    return std::clamp<std::int64_t>(page - 1, 0, 1'000'000'000) * SizeOf(page_size);
}

// Overwrites all three fields, so an error of the run before doesn't outlast a new one. Changes
// nothing if the task has been deleted meanwhile.
void SetResult(Connection& connection, const Run& run) {
    connection.Update<AgentScheduledTask>("last_status=?, last_error=?, last_text=? where uid=?", run.status, run.error,
                                          run.text, run.taskUid);
}

// The task's row is locked, so no other run begins meanwhile.
ScheduledTasks::Begun Begin(Connection& connection, AgentScheduledTask task, Run run) {
    run.taskUid = task.uid;
    run.agentUid = task.agentUid;
    run.startedAt = base::Now();
    // Instead of two runs at once, the second is stored as skipped and already finished. Callers
    // have to look at the status before they carry it out.
    if (connection.Count<Run>("where task_uid=? and status=?", task.uid, Run::kRunning) > 0) {
        run.status = Run::kSkipped;
        run.error = "schedule_run_skipped_prev_running";
        run.finishedAt = run.startedAt;
    }
    SetResult(connection, run);
    connection.Insert(run);
    // The task is returned as it was read, so its lastStatus and lastError still tell of the run
    // before.
    return {std::move(task), std::move(run)};
}

}  // namespace

accounts::Page<AgentScheduledTask> ScheduledTasks::GetAgentScheduledTaskList(const Wanted& wanted) {
    // An empty agentUid matches all agents. The condition uses it twice, so it is passed twice to
    // both queries below.
    std::string where =
        "where project=? and user_id=? and lower(name) like lower(?) escape '!' and (?='' or agent_uid=?)";
    // An enabled task with nothing planned is finished, not enabled. Any other status leaves out
    // this condition and lists all.
    if (wanted.status == "enabled") where += " and enabled=1 and next_run_at<>0";
    if (wanted.status == "finished") where += " and enabled=1 and next_run_at=0";
    if (wanted.status == "paused") where += " and enabled=0";
    const std::string pattern = storage::Containing(wanted.keyword);
    return databases_.Main().Read([&](Connection& connection) {
        return accounts::Page<AgentScheduledTask>{
            .total = connection.Count<AgentScheduledTask>(where, wanted.project, wanted.user, pattern, wanted.agentUid,
                                                          wanted.agentUid),
            .list = connection.Select<AgentScheduledTask>(
                where + " order by id desc limit ? offset ?", wanted.project, wanted.user, pattern, wanted.agentUid,
                wanted.agentUid, SizeOf(wanted.pageSize), OffsetOf(wanted.page, wanted.pageSize))};
    });
}

std::optional<AgentScheduledTask> ScheduledTasks::GetAgentScheduledTask(const std::string& uid) {
    return databases_.Main().Read([&](Connection& connection) { return Find(connection, uid); });
}

std::optional<AgentScheduledTask> ScheduledTasks::GetAgentScheduledTaskByUid(const std::string& uid,
                                                                             const std::string& project,
                                                                             const std::string& user) {
    auto task = GetAgentScheduledTask(uid);
    // A task of somebody else gives the same answer as one that doesn't exist.
    return task && task->project == project && task->userId == user ? task : std::nullopt;
}

AgentScheduledTask ScheduledTasks::CreateAgentScheduledTask(AgentScheduledTask task, Moment now) {
    task.uid = uids_.GenerateUid();
    // Must come before NextRunOf, which counts intervals from the anchor.
    task.anchorAt = SecondsOf(now);
    task.nextRunAt = NextRunOf(task, now);
    // Also refuses a schedule that can't be read, since NextRunOf gives 0 for it as well.
    if (task.nextRunAt == 0) base::ThrowInvalid("schedule_no_upcoming_run");
    return databases_.Main().Write([&task](Connection& connection) {
        AgentScheduledTask stored = task;
        connection.Insert(stored);
        return stored;
    });
}

void ScheduledTasks::UpdateAgentScheduledTask(const AgentScheduledTask& task, Moment now) {
    databases_.Main().Write([&](Connection& connection) {
        const auto stored = Find(connection, task.uid);
        if (!stored) return;
        AgentScheduledTask changed = task;
        // NextRunOf looks at the last run, and the caller's copy may be older than a run that
        // began since.
        changed.lastRunAt = stored->lastRunAt;
        // A time that is due but not yet claimed stays. If a task due at 9:00 is saved at 9:01,
        // planning anew would lose that run without a trace. A paused task keeps its 0 too.
        const bool is_due = stored->nextRunAt != 0 && stored->nextRunAt <= SecondsOf(now);
        changed.nextRunAt = stored->enabled && !is_due ? PlannedAnew(changed, now) : stored->nextRunAt;
        connection.Save(changed, "where id=?", stored->id);
    });
}

void ScheduledTasks::SetAgentScheduledTaskEnabled(const std::string& uid, bool enabled, Moment now) {
    databases_.Main().Write([&](Connection& connection) {
        const auto stored = Find(connection, uid);
        // Switching on what is already on must not plan again, or a due time that waits to be
        // claimed would be lost.
        if (!stored || stored->enabled == enabled) return;
        // The reason for a pause goes when the task is switched on. The error of an ordinary run
        // stays, as it still describes the last result.
        const bool was_paused = std::ranges::find(kPauses, stored->lastError) != std::end(kPauses);
        connection.Update<AgentScheduledTask>("enabled=?, next_run_at=?, last_error=? where id=?", enabled,
                                              enabled ? NextRunOf(*stored, now) : 0,
                                              enabled && was_paused ? "" : stored->lastError, stored->id);
    });
}

// Removes the task's row alone; its runs are separate rows and aren't touched here.
void ScheduledTasks::DeleteAgentScheduledTask(const std::string& uid) {
    databases_.Main().Write([&](Connection& connection) { connection.Delete<AgentScheduledTask>("where uid=?", uid); });
}

// Works on the caller's connection, so it can be part of a larger change there. last_text has to
// be emptied, since pages show it in the place of the error and it would hide why the task was
// paused.
void ScheduledTasks::RebindAgentTasksAndPause(Connection& connection, const std::string& from, const std::string& to,
                                              const std::string& error) {
    connection.Update<AgentScheduledTask>(
        "agent_uid=?, enabled=0, next_run_at=0, last_error=?, last_text='' where agent_uid=?", to, error, from);
}

// Needs no check of enabled, since pausing sets next_run_at to 0. The result is merely a view:
// others may read the same tasks, so a caller has to claim or skip each of them.
std::vector<AgentScheduledTask> ScheduledTasks::GetDueTasks(Moment now) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Select<AgentScheduledTask>("where next_run_at>0 and next_run_at<=? order by next_run_at, id",
                                                     SecondsOf(now));
    });
}

void ScheduledTasks::Replan(Moment now) {
    // Takes only times still ahead. What is already due is left to be claimed or skipped.
    const auto tasks = databases_.Main().Read([&](Connection& connection) {
        return connection.Select<AgentScheduledTask>("where next_run_at>?", SecondsOf(now));
    });
    for (const AgentScheduledTask& task : tasks) {
        if (PlannedAnew(task, now) == task.nextRunAt) continue;
        databases_.Main().Write([&](Connection& connection) {
            const auto stored = Find(connection, task.uid);
            // The list was read before this write, so the task may have been claimed or saved
            // since. If its time has changed, that plan is newer and stays. The new time is worked
            // out from the stored row, whose schedule may have been edited as well.
            if (stored && stored->nextRunAt == task.nextRunAt)
                connection.Update<AgentScheduledTask>("next_run_at=? where id=?", PlannedAnew(*stored, now),
                                                      stored->id);
        });
    }
}

void ScheduledTasks::SkipDueTime(const AgentScheduledTask& task, Moment now) {
    const auto skip = [&](Connection& connection) {
        const auto stored = Find(connection, task.uid);
        // No row changes when somebody else has taken this due time or it was planned anew. Then
        // nothing was missed, and no run is noted.
        if (!stored || connection.Update<AgentScheduledTask>("next_run_at=? where id=? and next_run_at=?",
                                                             NextRunOf(*stored, now), stored->id, task.nextRunAt) == 0)
            return;
        // Start and end are the planned time and not now, so the list of runs shows when it should
        // have happened.
        const Moment due{std::chrono::seconds(task.nextRunAt)};
        Run missed{.uid = uids_.GenerateUid(),
                   .taskUid = task.uid,
                   .agentUid = task.agentUid,
                   .triggerType = std::string(Run::kSchedule),
                   .status = std::string(Run::kSkipped),
                   .startedAt = due,
                   .finishedAt = due,
                   .error = "schedule_run_missed"};
        SetResult(connection, missed);
        connection.Insert(missed);
    };
    databases_.Main().Write(skip, kRunIsolation);
}

// Gives nothing when the due time is gone or not yet reached. Otherwise the time is used up, even
// if Begin finds an earlier run still going and notes this one as skipped.
std::optional<ScheduledTasks::Begun> ScheduledTasks::ClaimAgentScheduledTaskRun(const AgentScheduledTask& task,
                                                                                const std::string& run,
                                                                                std::int64_t owner, Moment now) {
    const auto claim = [&](Connection& connection) -> std::optional<Begun> {
        // This update locks the row and tests it in one step. If two processes saw 9:00, the
        // second waits for the first, then finds a later next_run_at and changes nothing. A select
        // followed by an update would let both through.
        if (connection.Update<AgentScheduledTask>(
                "last_run_at=?, run_count=run_count+1 where uid=? and next_run_at=? and next_run_at<=?", SecondsOf(now),
                task.uid, task.nextRunAt, SecondsOf(now)) == 0)
            return std::nullopt;
        // Read after the update, so that NextRunOf and the caller get the new last_run_at and
        // run_count. The row is there, since it was just changed in this write.
        AgentScheduledTask stored = Find(connection, task.uid).value();
        stored.nextRunAt = NextRunOf(stored, now);
        connection.Update<AgentScheduledTask>("next_run_at=? where id=?", stored.nextRunAt, stored.id);
        return Begin(connection, stored, {.uid = run, .triggerType = std::string(Run::kSchedule), .owner = owner});
    };
    return databases_.Main().Write(claim, kRunIsolation);
}

// Leaves next_run_at alone, so the plan goes on beside it, and doesn't ask whether the task is
// enabled. A paused one can be run by hand.
ScheduledTasks::Begun ScheduledTasks::BeginManualRun(const std::string& task, const std::string& run,
                                                     std::int64_t owner, Moment now) {
    const auto begin = [&](Connection& connection) {
        // Comes first even though Find would tell as well whether the task exists: the update
        // takes the lock that Begin relies on when it looks for a running one.
        if (connection.Update<AgentScheduledTask>("last_run_at=?, run_count=run_count+1 where uid=?", SecondsOf(now),
                                                  task) == 0)
            base::ThrowInvalid("schedule_task_not_found");
        Begun begun = Begin(connection, Find(connection, task).value(),
                            {.uid = run, .triggerType = std::string(Run::kManual), .owner = owner});
        // Begin has already stored a skipped run and the counters have moved. Throwing inside the
        // write relies on it undoing them, so a refused click leaves no entry.
        if (begun.run.status == Run::kSkipped) base::ThrowInvalid("schedule_task_running");
        return begun;
    };
    return databases_.Main().Write(begin, kRunIsolation);
}

// One write for both rows, so the task doesn't point to a session that its run doesn't know.
void ScheduledTasks::SetSession(const Run& run, const std::string& session) {
    databases_.Main().Write([&](Connection& connection) {
        connection.Update<Run>("session_uid=? where uid=?", session, run.uid);
        connection.Update<AgentScheduledTask>("last_session_uid=? where uid=?", session, run.taskUid);
    });
}

// The task takes the new folder in any case. Of its sessions, those that already lie in a folder
// stay there.
void ScheduledTasks::SetFolder(const std::string& task, const std::string& folder) {
    databases_.Main().Write([&](Connection& connection) {
        connection.Update<AgentScheduledTask>("folder_uid=? where uid=?", folder, task);
        // Not through Update: the sessions keep their places in the list.
        connection.Execute(
            "update agent_session set folder_uid=? where source='scheduled_task' and source_uid=? and folder_uid=''",
            folder, task);
    });
}

void ScheduledTasks::FinishAgentScheduledTaskRun(Run run, std::string_view status, const std::string& error) {
    run.status = status;
    run.error = base::FirstCharacters(error, kMaxError);
    run.finishedAt = base::Now();
    // The clock may have been set back during the run, which would give a negative duration.
    run.durationMs = std::max<std::int64_t>((run.finishedAt - run.startedAt).count(), 0);
    const auto finish = [&](Connection& connection) {
        // Only a run that is still running can be finished. If it was already marked as failed, a
        // late success changes neither the run nor the result at its task.
        if (connection.Update<Run>("status=?, error=?, text=?, finished_at=?, duration_ms=? where uid=? and status=?",
                                   run.status, run.error, run.text, run.finishedAt, run.durationMs, run.uid,
                                   Run::kRunning) > 0)
            SetResult(connection, run);
    };
    databases_.Main().Write(finish, kRunIsolation);
}

accounts::Page<Run> ScheduledTasks::GetAgentScheduledTaskRuns(const std::string& task, std::int64_t page,
                                                              std::int64_t page_size) {
    return databases_.Main().Read([&](Connection& connection) {
        return accounts::Page<Run>{.total = connection.Count<Run>("where task_uid=?", task),
                                   .list = connection.Select<Run>("where task_uid=? order by id desc limit ? offset ?",
                                                                  task, SizeOf(page_size), OffsetOf(page, page_size))};
    });
}

// Covers the runs of all processes; the owner of each tells who carries it out.
std::vector<Run> ScheduledTasks::GetRunning() {
    return databases_.Main().Read(
        [](Connection& connection) { return connection.Select<Run>("where status=?", Run::kRunning); });
}

// Skips the newest runs and gives up to 1000 older ones, so with a longer history one call doesn't
// return them all.
std::vector<Run> ScheduledTasks::ListAgentScheduledTaskRunsBeyond(const std::string& task, std::int64_t newest) {
    auto runs = databases_.Main().Read([&](Connection& connection) {
        return connection.Select<Run>("where task_uid=? order by id desc limit 1000 offset ?", task, newest);
    });
    // Running ones are dropped after the query, so they still take up a place among the newest.
    // With newest at 100, the list starts at the 101st run whatever the states are.
    std::erase_if(runs, [](const Run& run) { return run.status == Run::kRunning; });
    return runs;
}

// The task keeps its last status and error, which are copies and don't depend on the run's row.
void ScheduledTasks::DeleteRun(const std::string& uid) {
    databases_.Main().Write([&](Connection& connection) { connection.Delete<Run>("where uid=?", uid); });
}

}  // namespace agents
