#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "agents/hosts/web_chat_config.h"
#include "agents/tasks/scheduled_tasks.h"
#include "base/workers.h"

namespace accounts {
class Projects;
}  // namespace accounts
namespace ai {
class LLMSettings;
}
namespace state {
class Membership;
}

namespace agents {

class AgentCards;
class AgentSessions;
class SessionFolders;
class SessionRuns;
class WebChats;

// Lets agents carry out scheduled tasks, each run in a session of its own. Any scheduling process may take a due time,
// and one does. What fell due while there was none is left out.
class TaskRuns {
public:
    struct Services {
        ScheduledTasks& tasks;
        AgentCards& cards;
        AgentSessions& sessions;
        SessionFolders& folders;
        SessionRuns& sessionRuns;
        WebChats& chats;
        accounts::Projects& projects;
        ai::LLMSettings& llmSettings;
        state::Membership& membership;
        base::UidGenerator& uids;
        base::Workers& workers;
    };
    explicit TaskRuns(const Services& services) : services_(services) {}

    // Every process ends the runs of those that are gone; one with `schedules` takes due times, too.
    void Start(bool schedules);
    // Begins no more runs. Those that go on end with their sessions.
    void Stop();

    // Returns the session in which the run goes on. Throws Error (invalidParams) while another one does.
    std::string RunNow(const std::string& task);

private:
    using Begun = ScheduledTasks::Begun;
    // A run's uid, for as long as this process works on it.
    using Claim = std::shared_ptr<const std::string>;
    struct End {
        std::string_view status;
        std::string error = {};
        std::string text = {};  // as in the run's row
    };

    Claim NewClaim();
    void Tick();
    void TakeDueTimes();
    void TakeDueTime(const AgentScheduledTask& task, triggers::Moment now);
    void EndLostRuns();
    void RunLater(Begun begun, Claim claim);
    void Finish(const Begun& begun, const End& end);
    void PruneRunHistory(const std::string& task);

    End CarryOut(Begun& begun);
    // Its person may not work there any more.
    End PauseFor(const AgentScheduledTask& task);
    // Waits while this process carries out as many runs as it may. Null when it ends.
    std::shared_ptr<void> AcquireSlot();
    // Nothing when the person may not work there any more.
    std::optional<Asker> AskerOf(const AgentScheduledTask& task);
    AgentCard ResolveAgent(const AgentScheduledTask& task);
    void CreateRunSession(Begun& begun);
    std::string ResolveTaskFolder(const AgentScheduledTask& task);

    // The runs of this process. A job that the server's end has dropped may give its claim back later than this object
    // lives.
    struct AtWork {
        std::mutex mutex;
        std::set<std::string> uids;
    };

    const Services services_;
    const std::shared_ptr<AtWork> at_work_ = std::make_shared<AtWork>();
    std::stop_source end_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    int free_slots_ = 2;
    triggers::Moment since_;                                 // when this process began to take due times
    triggers::Moment planned_at_ = triggers::Moment::max();  // by the clock that the coming due times rest on
    bool schedules_ = false;
    bool is_away_ = false;  // the database
    std::optional<base::PeriodicTask> ticking_;
};

// What the agent is told at the start of a run.
std::string BuildScheduledTaskPrompt(base::Time now, std::int64_t number, const AgentScheduledTask& task);

}  // namespace agents
