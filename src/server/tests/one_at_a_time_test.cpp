/*
 * Starts five runs of one workflow and expects each of them to end as Done. The workflow's script
 * node has `enableDistributedLock` set, and the script itself shows an overlap: `mkdir busy` fails
 * while another script in the same directory still has it.
 */
#include <gtest/gtest.h>

#include "server/tests/test_services.h"

namespace server {
namespace {

TEST(OneAtATime, AScriptWorksForOneRunOfItsWorkflow) {
    const storage::TestDatabase home;
    TestServices services(home);
    workflows::WorkflowData document{.name = "turns", .engine = std::string(runs::kStandard)};
    document.apps = {
        {.instId = "start", .name = "start", .template_ = "start-trigger", .positions = {0, 0}, .connections = {"one"}},
        {.instId = "one",
         .name = "one",
         .template_ = "script-task",
         .positions = {0, 0},
         .parameters = {{"language", "shell"}, {"type", "cmd"}, {"code", "mkdir busy && sleep 0.05 && rmdir busy"}},
         .enableDistributedLock = true}};
    std::vector<std::string> uids;
    // All five are created before the first is waited for, so that they have the chance to
    // overlap. They share the id 7, which makes them runs of the same workflow.
    for (int number = 0; number < 5; ++number)
        uids.push_back(services.runs.CreateExecution({.workflow = {.id = 7,
                                                                   .name = document.name,
                                                                   .project = "p",
                                                                   .owner = "u",
                                                                   .engine = document.engine,
                                                                   .document = json::Text(json::ToValue(document))}}));
    for (const std::string& uid : uids) {
        ASSERT_TRUE(services.closings.WaitFor(uid));
        const runs::RunPtr run = services.runs.Reader().Load("p", uid);
        EXPECT_EQ(run->status, runs::Status::Done) << run->error;
    }
}

}  // namespace
}  // namespace server
