#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "agents/tasks/scheduled_task.h"
#include "base/uid.h"
#include "storage/database.h"

namespace agents {

// The stored tasks and their runs. A row says when its task is due next, and every change of a schedule works that out
// anew, so that there is nothing else to keep in step.
class ScheduledTasks {
public:
    ScheduledTasks(storage::Databases& databases, base::UidGenerator& uids) : databases_(databases), uids_(uids) {}

    // Which tasks a list shows; an empty member doesn't narrow it.
    struct Wanted {
        std::string project;  // required, as is the user
        std::string user;
        std::string keyword;  // contained in the name
        std::string status;   // "enabled", "finished" or "paused"; anything else: all
        std::string agentUid;
        std::int64_t page = 1;
        std::int64_t pageSize = 20;
    };
    accounts::Page<AgentScheduledTask> GetAgentScheduledTaskList(const Wanted& wanted);
    std::optional<AgentScheduledTask> GetAgentScheduledTask(const std::string& uid);
    // Only a task of this person in this project.
    std::optional<AgentScheduledTask> GetAgentScheduledTaskByUid(const std::string& uid, const std::string& project,
                                                                 const std::string& user);

    // Throws Error (invalidParams) when the schedule is never due.
    AgentScheduledTask CreateAgentScheduledTask(AgentScheduledTask task, triggers::Moment now);
    // Replaces all that people edit. A due time that has come still counts.
    void UpdateAgentScheduledTask(const AgentScheduledTask& task, triggers::Moment now);
    void SetAgentScheduledTaskEnabled(const std::string& uid, bool enabled, triggers::Moment now);
    // Its runs stay.
    void DeleteAgentScheduledTask(const std::string& uid);
    // A part of the transaction that deletes an agent: its tasks are another one's now, and wait until a person has
    // looked at them.
    static void RebindAgentTasksAndPause(storage::Connection& connection, const std::string& from,
                                         const std::string& to, const std::string& error);

    std::vector<AgentScheduledTask> GetDueTasks(triggers::Moment now);
    // Works out the coming due times anew: they are wrong when the clock was while they were worked out.
    void Replan(triggers::Moment now);
    // Leaves this due time out, and notes that nobody was there to take it.
    void SkipDueTime(const AgentScheduledTask& task, triggers::Moment now);

    struct Begun {
        AgentScheduledTask task;
        AgentScheduledTaskRun run;  // "skipped" when another one is going on
    };
    // Takes the due time of `task` for this process. Nothing when another one has it, or the task has changed.
    std::optional<Begun> ClaimAgentScheduledTaskRun(const AgentScheduledTask& task, const std::string& run,
                                                    std::int64_t owner, triggers::Moment now);
    // A run that a person asks for. Throws Error (invalidParams) while another one is going on.
    Begun BeginManualRun(const std::string& task, const std::string& run, std::int64_t owner, triggers::Moment now);
    void SetSession(const AgentScheduledTaskRun& run, const std::string& session);
    // Takes in the sessions of the task that have none.
    void SetFolder(const std::string& task, const std::string& folder);
    // Only the first end of a run counts. Its text is that of `run`.
    void FinishAgentScheduledTaskRun(AgentScheduledTaskRun run, std::string_view status, const std::string& error);

    // The newest one first.
    accounts::Page<AgentScheduledTaskRun> GetAgentScheduledTaskRuns(const std::string& task, std::int64_t page,
                                                                    std::int64_t page_size);
    std::vector<AgentScheduledTaskRun> GetRunning();
    // Those that have ended and aren't among the newest ones.
    std::vector<AgentScheduledTaskRun> ListAgentScheduledTaskRunsBeyond(const std::string& task, std::int64_t newest);
    void DeleteRun(const std::string& uid);

private:
    storage::Databases& databases_;
    base::UidGenerator& uids_;
};

}  // namespace agents
