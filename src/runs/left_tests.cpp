/*
 * Finds running tests whose executor has lost the right to write in the project, and stops them.
 * One way goes through the stored open runs of each database, the other through the runs that this
 * process owns; both end in the same check of the member's permission.
 */
#include "runs/left_tests.h"

#include "accounts/projects/projects.h"
#include "runs/live/run_log.h"
#include "runs/records/run_tables.h"
#include "runs/runs.h"

namespace runs {
namespace {

struct Test {
    std::string user;
    std::string project;
    std::string uid;
};

std::vector<Test> ReadTests(storage::Connection& connection) {
    std::vector<Test> tests;
    // There, tests count for no workflow.
    for (OpenRun& open : connection.Select<OpenRun>("where workflow_id=0"))
        if (const auto run = TablesOfStoredRun(connection, open.project, open.uid)
                                 .Find<ListedExecution>("where uid=? and mode=?", open.uid, kTest))
            tests.push_back({run->executor, std::move(open.project), std::move(open.uid)});
    return tests;
}

}  // namespace

void LeftTests::StopLeftWork() {
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const Test& test : database.Read(ReadTests)) StopUnlessWriter(test.user, test.project, test.uid);
    });
}

void LeftTests::StopHere() {
    for (const RunPtr& run : owned_.All()) {
        if (!run->IsTest()) continue;
        // The lock covers just the look at the stop token and is released before the check, which
        // may stop this very run.
        std::unique_lock lock(run->mutex);
        const bool is_stopping = run->StopToken().stop_requested();
        lock.unlock();
        // Otherwise the warning would be logged again at each call until the run has ended.
        if (!is_stopping) StopUnlessWriter(run->Record().executor, run->Record().project, run->Uid());
    }
}

void LeftTests::StopUnlessWriter(const std::string& user, const std::string& project, const std::string& uid) {
    const auto member = projects_.GetActiveMember(project, user);
    // Somebody who is no active member at all is treated like one who may only read.
    if (member && accounts::permissions::AllowWriting(member->permission)) return;
    WorkflowWarn(uid, "the test is stopped, since {} may not write in the project any more", user);
    runs_.StopExecution(project, uid);
}

}  // namespace runs
