/*
 * Drives stored tasks through claims, edits, skips and clock changes, and after each step reads
 * back from the database what is due next and how the last run ended. Each test makes one interval
 * task on prepared tables and then passes its own moments, counted from a fixed start, so that no
 * real clock has a part in it. A claim takes a due time and opens a run, which goes on until the
 * test finishes it; several tests leave it open on purpose.
 */
#include "agents/tasks/scheduled_tasks.h"

#include <random>

#include "accounts/test_accounts.h"
#include "agents/schema.h"

namespace agents {
namespace {

using namespace std::chrono_literals;
using triggers::Moment;
using Run = AgentScheduledTaskRun;

class ScheduledTasksTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base class only returns from its own SetUp, so without this line the rest
        // would run for a skipped test too.
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        tasks_ = std::make_unique<ScheduledTasks>(*databases_, uids_);
    }

    // Only the uid of `task_` is used later: claims and edits change the stored row and not this
    // copy, which is why the tests go through Stored().
    void Make(std::chrono::seconds interval) {
        AgentScheduledTask task{.project = "p", .userId = "u", .name = "Report"};
        triggers::CalendarSpec spec{.kind = triggers::CalendarSpec::Kind::Interval, .interval = interval};
        StoreSpec(spec, task);
        task_ = tasks_->CreateAgentScheduledTask(task, start_);
    }
    AgentScheduledTask Stored() { return tasks_->GetAgentScheduledTask(task_.uid).value(); }
    // After `start_`, in seconds.
    std::int64_t NextRun() {
        const std::int64_t next = Stored().nextRunAt;
        // A task that isn't due at all has 0 stored, which stays 0 here instead of becoming a
        // large negative offset.
        return next ? next - start_.time_since_epoch().count() : 0;
    }
    auto Claim(const AgentScheduledTask& task, Moment now) {
        // Each claim brings a run uid of its own, while the owner is the same for all.
        return tasks_->ClaimAgentScheduledTaskRun(task, uids_.GenerateUid(), 1, now);
    }

    const Moment start_ = std::chrono::sys_days(std::chrono::year(2026) / 1 / 1);
    base::UidGenerator uids_{1};
    std::unique_ptr<ScheduledTasks> tasks_;
    AgentScheduledTask task_;
};
ON_EACH_DATABASE(ScheduledTasksTest);

// Whoever sets the clock back by a little doesn't want what was done again.
TEST_P(ScheduledTasksTest, AClockThatWasWrongDelaysNothing) {
    Make(1h);
    ASSERT_TRUE(Claim(Stored(), start_ + 1h));
    // The due time of 1h is taken, so going back to 0:30 must lead to 2h (7200) and not offer 1h
    // again.
    tasks_->Replan(start_ + 30min);
    EXPECT_EQ(NextRun(), 7200);
    for (const std::chrono::seconds ahead : {std::chrono::seconds(5h), std::chrono::seconds(std::chrono::years(2))}) {
        // The earlier run is never finished, but a claim takes the due time even when its run is
        // only noted as skipped. The clock is far ahead here, and once it is back at 2:30 the next
        // full hour, 3h (10800), must be due, however far ahead it was.
        ASSERT_TRUE(Claim(Stored(), start_ + ahead));
        tasks_->Replan(start_ + 150min);
        EXPECT_EQ(NextRun(), 10800) << ahead.count();
    }
}

// Processes that read the task at any time, whose clocks differ, and people who change it meanwhile.
TEST_P(ScheduledTasksTest, EachDueTimeIsTakenOnce) {
    // The fixed seed makes each test run go through the same steps.
    std::mt19937 random(3);
    Make(60s);
    // One copy for each process. It grows stale until that process happens to read again, so many
    // claims come with a due time that is long gone.
    std::vector<AgentScheduledTask> read(3, Stored());
    std::vector<std::int64_t> taken;
    for (int second = 0; second <= 6000; second += random() % 4) {
        // Each call gives a clock that is 0 to 2 seconds ahead, so two calls in one step may
        // disagree.
        const auto clock = [&] { return start_ + std::chrono::seconds(second + random() % 3); };
        const std::size_t process = random() % read.size();
        if (random() % 3 == 0) read[process] = Stored();
        if (random() % 4 == 0) tasks_->UpdateAgentScheduledTask(Stored(), clock());
        if (random() % 4 == 0) tasks_->Replan(clock());
        const std::int64_t due = read[process].nextRunAt;
        const auto begun = Claim(read[process], clock());
        if (!begun) continue;
        taken.push_back((due - start_.time_since_epoch().count()) / 60);
        // Ended at once, since otherwise the next claim would meet a run that is still going on.
        tasks_->FinishAgentScheduledTaskRun(begun->run, Run::kSuccess, "");
    }
    std::vector<std::int64_t> all;
    // The minutes must be 1, 2, 3 and so on: a due time that was taken twice, left out or taken
    // out of order makes the lists differ.
    for (std::int64_t minute = 1; minute <= std::ssize(taken); ++minute) all.push_back(minute);
    EXPECT_EQ(taken, all);
    // 6000 seconds hold 100 due times. Without this bound an empty list would pass the comparison
    // above.
    EXPECT_GT(taken.size(), 95u);
    EXPECT_EQ(Stored().runCount, std::ssize(taken));
}

TEST_P(ScheduledTasksTest, AChangeKeepsADueTimeThatHasCome) {
    Make(1h);
    AgentScheduledTask changed = Stored();
    changed.intervalSeconds = 7200;
    // The due time of 1h has come but nobody has taken it yet, so the new interval of 2h must not
    // move it.
    tasks_->UpdateAgentScheduledTask(changed, start_ + 1h);
    EXPECT_EQ(NextRun(), 3600);
    const AgentScheduledTask read = Stored();
    changed.intervalSeconds = 10800;
    tasks_->UpdateAgentScheduledTask(changed, start_ + 1h);
    // `read` is older than the second change, yet its due time still stands, so the claim
    // succeeds. What follows comes from the newest interval and is counted from the start: 3h, not
    // 1h + 3h.
    ASSERT_TRUE(Claim(read, start_ + 1h));
    EXPECT_EQ(NextRun(), 10800);

    tasks_->SetAgentScheduledTaskEnabled(task_.uid, false, start_ + 3h);
    EXPECT_EQ(NextRun(), 0);
    // `changed` was read while the task was on. Storing it must not give a paused task a due time
    // again.
    tasks_->UpdateAgentScheduledTask(changed, start_ + 3h);
    EXPECT_EQ(NextRun(), 0);
    tasks_->SetAgentScheduledTaskEnabled(task_.uid, true, start_ + 3h);
    // Turned on at exactly 3h, the task is due at the next multiple of its interval after that
    // moment, which is 6h.
    EXPECT_EQ(NextRun(), 6 * 3600);
}

TEST_P(ScheduledTasksTest, AMissedTimeIsNotedOnce) {
    Make(1h);
    const AgentScheduledTask read = Stored();
    // Both processes hold the same copy. The second one must find that the due time has moved on
    // and note nothing more.
    for (int process = 0; process < 2; ++process) tasks_->SkipDueTime(read, start_ + 90min);
    EXPECT_EQ(NextRun(), 2 * 3600);
    const auto runs = tasks_->GetAgentScheduledTaskRuns(task_.uid, 1, 10).list;
    ASSERT_EQ(runs.size(), 1u);
    EXPECT_EQ(runs[0].status, Run::kSkipped);
    // The note bears the time that was missed, 1h, and not 1:30, when it was noticed.
    EXPECT_EQ(runs[0].startedAt, start_ + 1h);
    EXPECT_EQ(Stored().lastError, "schedule_run_missed");
    EXPECT_EQ(Stored().runCount, 0);
}

TEST_P(ScheduledTasksTest, OneRunGoesOnAtATime) {
    Make(60s);
    const auto first = Claim(Stored(), start_ + 60s);
    ASSERT_TRUE(first);
    EXPECT_EQ(Stored().lastStatus, Run::kRunning);
    // The first run is still open, so this due time is used up by a run that is skipped from the
    // start. It counts all the same: runCount is 2 below.
    const auto second = Claim(Stored(), start_ + 120s);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->run.status, Run::kSkipped);
    EXPECT_EQ(Stored().lastError, "schedule_run_skipped_prev_running");
    // Kept as a function because it is tried twice: refused while the first run goes on, accepted
    // once that has ended.
    const auto begin = [&] { tasks_->BeginManualRun(task_.uid, uids_.GenerateUid(), 1, start_ + 130s); };
    EXPECT_NE(accounts::FailureOf(begin), "");
    EXPECT_EQ(Stored().runCount, 2) << "a refusal counts nothing";

    // The run that goes on outlives the history.
    EXPECT_EQ(tasks_->ListAgentScheduledTaskRunsBeyond(task_.uid, 0).size(), 1u);
    tasks_->FinishAgentScheduledTaskRun(first->run, Run::kFailed, std::string(2000, 'x'));
    // The second end must change nothing: the task stays failed, with its error cut from 2000 to
    // 900 characters.
    tasks_->FinishAgentScheduledTaskRun(first->run, Run::kSuccess, "");
    EXPECT_EQ(Stored().lastStatus, Run::kFailed);
    EXPECT_EQ(Stored().lastError.size(), 900u);
    EXPECT_EQ(accounts::FailureOf(begin), "");
}

}  // namespace
}  // namespace agents
