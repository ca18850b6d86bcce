/*
 * Carries out the scheduled tasks of agents. A tick each second ends runs whose process is gone
 * and claims due times, while RunNow begins a run by hand; both ways lead to RunLater. There a
 * worker waits for a free slot, lets the agent chat in a session, stores the outcome and prunes
 * old runs. While a run's claim lives, its uid stays in `at_work_`, by which EndLostRuns knows
 * that this process still has it. Stop wakes the workers that wait for a slot or for the database.
 */
#include "agents/hosts/task_runs.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/projects/projects.h"
#include "agents/cards/agent_cards.h"
#include "agents/hosts/web_chat.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_folders.h"
#include "agents/sessions/session_runs.h"
#include "agents/transcripts/failure_text.h"
#include "ai/models/llm_settings.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "base/time_zones.h"
#include "state/membership.h"

namespace agents {
namespace {

using namespace std::chrono_literals;
using triggers::Moment;
using Run = AgentScheduledTaskRun;

const std::string kSource = "scheduled_task";
constexpr auto kPauseBeforeRetry = 1s;
// When a due time from before the start of this process counts as missed: another one would have taken it by now.
constexpr auto kMissedAfter = 10s;
constexpr auto kClockStep = 1min;  // by which only a person or a time server sets the clock back
constexpr std::int64_t kKeptRuns = 20;

// Cut to whole seconds, the unit of a task's `nextRunAt`.
Moment Now() { return std::chrono::floor<std::chrono::seconds>(base::Now()); }

std::string LangOf(const AgentScheduledTask& task) { return base::Trim(task.lang).empty() ? "en" : task.lang; }

}  // namespace

std::string BuildScheduledTaskPrompt(base::Time now, std::int64_t number, const AgentScheduledTask& task) {
    const auto distance = base::DistanceFromUtc(task.timeZone, now);
    // An unknown time zone gives no distance. The time is then written without a zone's name, so
    // that the prompt doesn't claim one. The cut at 16 characters drops the seconds from a text
    // like YYYY-MM-DD HH:MM:SS.
    std::string time = (distance ? base::SecondsTextAt(*distance, now) : base::TimeText(now)).substr(0, 16);
    if (distance) time += fmt::format(" ({})", task.timeZone);
    // A count of 0 or less is shown as the first run.
    number = std::max<std::int64_t>(number, 1);
    if (base::Lower(task.lang).starts_with("zh"))
        return fmt::format("[定时任务] {}\n触发时间：{}\n本次为第 {} 次触发\n\n{}", task.name, time, number,
                           task.taskPrompt);
    return fmt::format("[Scheduled task] {}\nTriggered at: {}\nRun #{}\n\n{}", task.name, time, number,
                       task.taskPrompt);
}

// Without `schedules` the ticks still end lost runs, but claim no due times. `since_` must be set
// before the ticking begins, which reads it.
void TaskRuns::Start(bool schedules) {
    schedules_ = schedules;
    since_ = Now();
    ticking_.emplace("scheduled agent tasks", 1s, [this](const std::stop_token&) { Tick(); });
}

// The ticker goes first, then `end_` releases whoever waits in AcquireSlot or between two tries in
// Finish.
void TaskRuns::Stop() {
    ticking_.reset();
    end_.request_stop();
}

void TaskRuns::Tick() try {
    EndLostRuns();
    if (schedules_) TakeDueTimes();
    is_away_ = false;
} catch (const storage::Unavailable& error) {
    // The flag keeps an outage to one line in the log instead of one each second. A tick that
    // succeeds clears it.
    if (!std::exchange(is_away_, true))
        base::log::Error("[agenttask] the tasks can't be read: {} {}", error.what(), error.Cause());
}

void TaskRuns::TakeDueTimes() {
    const Moment now = Now();
    since_ = std::min(since_, now);  // the clock may have been wrong at the start
    // Due times planned by a clock that ran ahead would lie too far off. If the last tick was at
    // 12:00:00 and it is now 11:58:30, the tasks are planned again; a step back of 30 seconds
    // changes nothing.
    if (planned_at_ - now > kClockStep) services_.tasks.Replan(now);
    planned_at_ = now;
    for (const AgentScheduledTask& task : services_.tasks.GetDueTasks(now)) try {
            TakeDueTime(task, now);
        } catch (const storage::Unavailable&) {
            // Without the database the other tasks would fail as well, so the round ends and Tick
            // reports it. Any other Error costs only the task it belongs to.
            throw;
        } catch (const base::Error& error) {
            base::log::Error("[agenttask] claim task {} failed: {} {}", task.uid, error.what(), error.Cause());
        }
}

void TaskRuns::TakeDueTime(const AgentScheduledTask& task, Moment now) {
    const Moment due(std::chrono::seconds(task.nextRunAt));
    // A time from before the start is first left for another process. With a start at second 100
    // and a due time at 95, nothing happens up to second 105; from 106 on it is skipped as missed.
    if (due <= since_) {
        if (now - due <= kMissedAfter) return;
        services_.tasks.SkipDueTime(task, now);
        PruneRunHistory(task.uid);
        return;
    }
    // The claim must exist before the run is stored. Otherwise EndLostRuns could find a running
    // run of this process that nobody here seems to have, and end it.
    Claim claim = NewClaim();
    auto begun = services_.tasks.ClaimAgentScheduledTaskRun(task, *claim, services_.membership.Id(), now);
    if (!begun) return;
    // A run that was stored in any other state is already over, and only the history needs care.
    if (begun->run.status == Run::kRunning) RunLater(*std::move(begun), std::move(claim));
    else PruneRunHistory(task.uid);
}

std::string TaskRuns::RunNow(const std::string& task) {
    Claim claim = NewClaim();
    Begun begun = services_.tasks.BeginManualRun(task, *claim, services_.membership.Id(), Now());
    try {
        // Made at once, because the caller gets the session's uid. CarryOut sees it and makes no
        // second one.
        CreateRunSession(begun);
    } catch (const base::Error& error) {
        // The run is already stored as running, so it has to be closed before the error goes on.
        Finish(begun, {Run::kFailed, std::string("schedule_run_failed_session | ") + error.what()});
        throw;
    }
    // Copied before `begun` is moved away.
    const std::string session = begun.run.sessionUid;
    RunLater(std::move(begun), std::move(claim));
    return session;
}

TaskRuns::Claim TaskRuns::NewClaim() {
    // Runs when the last copy of the claim goes. The uid must leave the set before its string is
    // deleted.
    const auto release = [at_work = at_work_](const std::string* uid) {
        const std::lock_guard lock(at_work->mutex);
        at_work->uids.erase(*uid);
        delete uid;
    };
    const Claim claim(new std::string(services_.uids.GenerateUid()), release);
    const std::lock_guard lock(at_work_->mutex);
    at_work_->uids.insert(*claim);
    return claim;
}

// Their processes were killed, or the write that began them has succeeded unnoticed.
void TaskRuns::EndLostRuns() {
    // Read before the members are: one that joins between the two must not look as if it had vanished.
    std::vector<Run> running = services_.tasks.GetRunning();
    // Leaves only the runs that this process isn't working on: those of others, and its own
    // without a claim.
    std::erase_if(running, [&, self = services_.membership.Id()](const Run& run) {
        const std::lock_guard lock(at_work_->mutex);
        return run.owner == self && at_work_->uids.contains(run.uid);
    });
    if (running.empty()) return;
    const std::vector<state::Member> living = services_.membership.Living();
    for (Run& run : running) {
        // A run of another process is spared while that one is among the living. One of its own
        // that got this far has no claim, and is lost.
        if (run.owner != services_.membership.Id() &&
            std::ranges::find(living, run.owner, &state::Member::id) != living.end())
            continue;
        base::log::Warning("[agenttask] the run {} of task {} was cut off", run.uid, run.taskUid);
        // Nobody knows how long it went on.
        run.startedAt = base::Now();
        services_.tasks.FinishAgentScheduledTaskRun(run, Run::kFailed, "schedule_run_interrupted");
    }
}

void TaskRuns::RunLater(Begun begun, Claim claim) {
    // The claim moves into the job and lives until the outcome is stored. If it went earlier,
    // EndLostRuns could take the run for lost.
    services_.workers.Post([this, begun = std::move(begun), claim = std::move(claim)]() mutable {
        const End end = CarryOut(begun);
        if (!end.error.empty())
            base::log::Error("[agenttask] task {} run {}: {}", begun.task.uid, end.status, end.error);
        Finish(begun, end);
        PruneRunHistory(begun.task.uid);
    });
}

void TaskRuns::Finish(const Begun& begun, const End& end) {
    Run run = begun.run;
    run.text = end.text;
    // Tries until the outcome is stored, since the run would otherwise look as if it were still
    // going on. Only an unavailable database is worth another try; other errors pass to the
    // caller.
    for (;;) try {
            return services_.tasks.FinishAgentScheduledTaskRun(run, end.status, end.error);
        } catch (const storage::Unavailable& error) {
            base::log::Error("[agenttask] finish run failed: {} {}", error.what(), error.Cause());
            std::unique_lock lock(mutex_);
            // The condition never holds, so this sleeps for the whole pause unless Stop ends it.
            changed_.wait_for(lock, end_.get_token(), kPauseBeforeRetry, [] { return false; });
            // The run stays stored as running, until some process finds its owner gone and ends it
            // in EndLostRuns.
            if (end_.stop_requested()) return;
        }
}

void TaskRuns::PruneRunHistory(const std::string& task) try {
    for (const Run& run : services_.tasks.ListAgentScheduledTaskRunsBeyond(task, kKeptRuns)) {
        if (!run.sessionUid.empty()) {
            // Its person may be talking there.
            const auto held = services_.sessionRuns.TryLock(run.sessionUid);
            // Left for a later pruning, together with its run.
            if (!held) continue;
            services_.sessions.DeleteAgentSession(run.sessionUid);
        }
        // The run goes after its session. If deleting the session throws, the run is still there,
        // and the next pruning finds both again.
        services_.tasks.DeleteRun(run.uid);
    }
} catch (const base::Error& error) {
    base::log::Warning("[agenttask] delete stale runs of {} failed: {} {}", task, error.what(), error.Cause());
}

TaskRuns::End TaskRuns::CarryOut(Begun& begun) {
    const AgentScheduledTask& task = begun.task;
    const std::shared_ptr<void> slot = AcquireSlot();
    if (!slot) return {Run::kFailed, "schedule_run_interrupted"};
    // Names the step under way, and is changed before each one, so that the handler below can say
    // where it failed: "schedule_run_failed_llm | " and then the message.
    const char* failure = "schedule_run_failed_agent";
    try {
        auto asker = AskerOf(task);
        if (!asker) return PauseFor(task);
        failure = "schedule_run_failed_llm";
        const ai::ResolvedLLM llm = services_.llmSettings.ResolveProjectLLM(task.project);
        failure = "schedule_run_failed_agent_config";
        const AgentCard card = ResolveAgent(task);
        failure = "schedule_run_failed_session";
        // A run begun by hand has its session already.
        if (begun.run.sessionUid.empty()) CreateRunSession(begun);
        failure = "schedule_run_failed_agent";
        asker->sessionUid = begun.run.sessionUid;
        asker->product = llm.product;
        asker->model = llm.model;
        asker->apiKey = llm.apiKey;
        WebChatConfig config =
            BuildWebChatConfig(*std::move(asker), {}, card, services_.cards.CallableSubAgentUids(card));
        config.origin.source = kSource;
        config.origin.sourceUid = task.uid;
        const std::string prompt = BuildScheduledTaskPrompt(base::Now(), task.runCount, task);
        const RunResult result = services_.chats.RunWebChat(prompt, {}, config);
        if (result.stopReason == stop_reason::kStopped) {
            // Looked up again, since the person may have lost the project during the run. Then the
            // task is paused; any other stop is a plain failure.
            if (!AskerOf(task)) return PauseFor(task);
            base::ThrowInternal("it was stopped", result.whyStopped);
        }
        // A run that used up its turns, or whose answer was cut off, counts as failed. Throwing
        // takes it through the same handler as other failures.
        if (result.stopReason == stop_reason::kMaxTurns)
            base::ThrowInternal(fmt::format("it has reached the limit of {} turns", config.maxTurns));
        if (result.isCutOff)
            base::ThrowInternal("its answer has reached the model's maximum length", base::OnPages("agent.cut_off"));
        return {Run::kSuccess};
    } catch (const std::exception& error) {
        return {Run::kFailed, fmt::format("{} | {}", failure, error.what()), json::Text(FailureText(error))};
    }
}

// Switches the task off, as each later run would fail for the same reason.
TaskRuns::End TaskRuns::PauseFor(const AgentScheduledTask& task) {
    services_.tasks.SetAgentScheduledTaskEnabled(task.uid, false, Now());
    return {Run::kFailed, "schedule_run_failed_member"};
}

std::shared_ptr<void> TaskRuns::AcquireSlot() {
    std::unique_lock lock(mutex_);
    // Gives up only if no slot is free when Stop is called: the wait returns the condition's last
    // value, so a free slot is still handed out.
    if (!changed_.wait(lock, end_.get_token(), [this] { return free_slots_ > 0; })) return {};
    --free_slots_;
    // The pointer owns nothing. It is there for its deleter, which gives the slot back however
    // CarryOut ends.
    return {this, [this](void*) {
                const std::lock_guard again(mutex_);
                ++free_slots_;
                // Finish waits on the same condition, so waking just one could wake the wrong one
                // and leave a free slot unnoticed.
                changed_.notify_all();
            }};
}

// Gives nothing when the project is gone or the person is no active member of it, which CarryOut
// answers by pausing the task.
std::optional<Asker> TaskRuns::AskerOf(const AgentScheduledTask& task) {
    const auto project = services_.projects.GetProjectByUuid(task.project);
    const auto membership = services_.projects.GetActiveMember(task.project, task.userId);
    if (!project || !membership) return std::nullopt;
    return Asker{.user = task.userId,
                 .project = task.project,
                 .projectName = project->name,
                 .lang = LangOf(task),
                 .timeZone = task.timeZone,
                 .mayWrite = services_.projects.WorksAs(task.project, task.userId) == task.userId};
}

AgentCard TaskRuns::ResolveAgent(const AgentScheduledTask& task) {
    if (auto card = services_.cards.FindOwn(task.agentUid, task.userId, task.project)) return *std::move(card);
    base::log::Warning("[agenttask] task {} agent {} not found, fallback to default", task.uid, task.agentUid);
    // A task whose agent is gone still runs, with the person's default agent.
    return services_.cards.EnsureDefaultAgent(task.userId, task.project, LangOf(task));
}

void TaskRuns::CreateRunSession(Begun& begun) {
    const AgentScheduledTask& task = begun.task;
    // Takes month, day, hour and minute out of a text like YYYY-MM-DD HH:MM:SS, to tell the
    // sessions of one task apart.
    const std::string time = base::TimeText(base::Now()).substr(5, 11);
    const AgentSession session =
        services_.sessions.CreateAgentSessionWithSource({.user = task.userId,
                                                         .project = task.project,
                                                         .title = fmt::format("{} · {}", base::Trim(task.name), time),
                                                         .agentUid = task.agentUid,
                                                         .source = kSource,
                                                         .sourceUid = task.uid,
                                                         .folderUid = ResolveTaskFolder(task)});
    // Stored before it is set in `begun`, so that memory never names a session that the stored run
    // lacks.
    services_.tasks.SetSession(begun.run, session.uid);
    begun.run.sessionUid = session.uid;
}

std::string TaskRuns::ResolveTaskFolder(const AgentScheduledTask& task) {
    // A folder that was deleted, or isn't this person's, is replaced by a new one. Its uid is
    // saved with the task, so that later runs land in the same folder.
    if (!task.folderUid.empty() && services_.folders.GetAgentSessionFolderByUid(task.folderUid, task.userId))
        return task.folderUid;
    const AgentSessionFolder folder = services_.folders.CreateAgentSessionFolderWithSource(
        {.user = task.userId, .project = task.project, .name = task.name, .source = kSource, .sourceUid = task.uid});
    services_.tasks.SetFolder(task.uid, folder.uid);
    return folder.uid;
}

}  // namespace agents
