#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>

#include "runs/runs.h"
#include "storage/database.h"
#include "triggers/schedules/crontab.h"
#include "triggers/schedules/schedule.h"
#include "triggers/schedules/scheduler.h"
#include "workflows/binding.h"

namespace triggers {

// Starts workflows by the clock: each due time of a schedule in force starts one run, never two. Every scheduling
// process fires, and the unique row of the log picks one.
class Schedules final : public workflows::Binding {
public:
    Schedules(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    // Begins to start runs, also for what fell due while no process was there. Without it schedules are only kept. The
    // scheduler ends before this object.
    void Start(Scheduler& scheduler);
    // Makes the scheduler follow the stored schedules, which another process may have changed.
    void Sync();
    // Deletes the log rows of due times whose runs are gone.
    void CleanLog(const std::stop_token& stop);

    void Check(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void PassOn(storage::Connection& connection) override { workflows::NameAuthors(connection, "crontab"); }
    void Follow(const workflows::Change& change) override;

private:
    enum class After { Change, Restart };
    void FollowRows(After what);
    void EndPause(Crontab& row);
    void AddTask(const Crontab& row, After what);
    void StartRun(const Crontab& schedule, Moment due, bool is_retry = false);
    void TryAgain(const Crontab& schedule, Moment due);

    storage::Databases& databases_;
    runs::Runs& runs_;
    std::mutex mutex_;                              // serialises reading the rows and updating the scheduler
    Scheduler* scheduler_ = nullptr;                // null until Start
    std::map<std::int64_t, std::string> followed_;  // the schedule of each workflow that the scheduler has
    std::set<std::int64_t> paused_;                 // workflows whose schedules were paused at the last look
};

// The moment after which due times count after downtime: the last one that was missed still does, unless it is over an
// hour old or the next one comes within a minute.
Moment AfterRestart(const Schedule& schedule, Moment since, Moment now, const Zone& zone);

}  // namespace triggers
