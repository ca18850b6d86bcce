/*
 * Checks that a stop request ends the walk after the batch in hand and that the next call resumes
 * behind it.
 */
#include "runs/records/runs_without_rows.h"

#include <gtest/gtest.h>

#include "runs/records/local_variable.h"
#include "runs/schema.h"
#include "storage/test_database.h"

namespace runs {
namespace {

TEST(RunsWithoutRows, AServerThatEndsWaitsOnlyForTheNextFew) {
    const storage::TestDatabase home;
    const auto database = home.Open();
    database->Prepare(Tables());
    database->Write([](storage::Connection& connection) {
        // Such small uids decode to the earliest time a uid can have, far more than a day ago. All
        // have four digits, so they sort alike as text and as numbers.
        for (int uid = 1000; uid < 2000; ++uid) {
            LocalVariableInst left{.executionUid = std::to_string(uid)};
            connection.Insert(left);
        }
    });
    RunsWithoutRows runs("local_variable_inst");
    std::stop_source stop;
    std::size_t forgotten = 0;
    const auto forget = [&](storage::Connection&, std::span<const storage::Bound> uids) {
        forgotten += uids.size();
        stop.request_stop();
    };
    runs.ForgetIn(*database, {.before = base::Now()}, forget, stop.get_token());
    EXPECT_GT(forgotten, 0U);
    EXPECT_LT(forgotten, 200U);
    // An empty token never asks to stop, so this call runs to the end.
    runs.ForgetIn(*database, {.before = base::Now()}, forget, {});
    EXPECT_EQ(forgotten, 1000U) << "the next call goes on from there";
}

}  // namespace
}  // namespace runs
