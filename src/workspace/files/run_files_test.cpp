/*
 * Checks which folders RunFiles::RemoveOld takes away and which it leaves. The test fills a
 * database with one project and an open run that has called another, makes folders of different
 * ages, lets RemoveOld run once and compares the names that are left.
 */
#include "workspace/files/run_files.h"

#include <gtest/gtest.h>

#include <set>

#include "accounts/projects/project.h"
#include "accounts/schema.h"
#include "runs/records/open_run.h"
#include "runs/records/sub_execution.h"
#include "runs/schema.h"
#include "storage/test_database.h"

namespace workspace {
namespace {

namespace fs = std::filesystem;

TEST(RunFiles, WhatACrashHasLeftVanishesAfterADay) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    for (const auto& tables : {accounts::Tables(), runs::Tables()}) databases.Main().Prepare(tables);
    databases.Main().Write([](storage::Connection& connection) {
        accounts::Project project{.uuid = "p"};
        connection.Insert(project);
        // Run 3 is still open, and 4 was called by it. Runs 1 and 2 have no rows at all, so
        // nothing needs their folders.
        runs::OpenRun waiting{.uid = "3", .project = "p"};
        connection.Insert(waiting);
        runs::SubExecution called{.pUid = "3", .cUid = "4"};  // it has got a chart from there
        connection.Insert(called);
    });
    const fs::path space = home.Folder() / "space/p";
    const auto make = [&](const char* name, int days) {
        // The inner folder must come first: making it changes the time of the outer one, which the
        // next line sets.
        fs::create_directories(space / name / "inner");
        fs::last_write_time(space / name, fs::file_time_type::clock::now() - std::chrono::hours(24 * days));
    };
    make(".run-1", 2);
    // Nobody needs it, but it is younger than a day.
    make(".run-2", 0);
    make(".run-3", 11);
    // Run 4 isn't open itself; it stays because its caller is.
    make(".run-4", 11);
    // Old enough, but no number follows ".run-", so it isn't taken for a run's folder.
    // "chats/run-1" lacks the dot.
    make(".run-mine", 11);
    make("chats/.run-1", 2);
    make("chats/.run-3", 11);
    make("chats/run-1", 11);
    make("reports", 11);
    // Lies beside the project's folder, under a name that the database doesn't list as a project.
    make("../of-another-database/.run-1", 2);
    RunFiles(databases, home.Folder()).RemoveOld();
    std::set<std::string> left;
    for (const fs::path place : {".", "chats"})
        for (const auto& entry : fs::directory_iterator(space / place))
            left.insert((place / entry.path().filename()).lexically_normal());
    EXPECT_EQ(left, (std::set<std::string>{".run-2", ".run-3", ".run-4", ".run-mine", "chats", "chats/.run-3",
                                           "chats/run-1", "reports"}));
    EXPECT_TRUE(fs::exists(space / "../of-another-database/.run-1"));
}

}  // namespace
}  // namespace workspace
