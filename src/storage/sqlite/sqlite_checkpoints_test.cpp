#include "storage/sqlite/sqlite_checkpoints.h"

#include <gtest/gtest.h>

#include "storage/test_database.h"

namespace storage {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(SqliteCheckpointsTest, ALongReadHoldsWritersUpOnceAndNotAtEachCommit) {
    const TestDatabase home;
    home.Open();
    SqliteConnection writer(home.File(), SqliteConnection::Use::Write);
    writer.Define("create table page (text blob)");
    writer.Define("insert into page values (zeroblob(10)), (zeroblob(10))");
    SqliteCheckpoints checkpoints(home.File());
    SqliteConnection reader(home.File(), SqliteConnection::Use::Read);
    const auto rows = reader.Run("select text from page", {});
    ASSERT_TRUE(rows->Next());

    // The log grows to 120 MB meanwhile, about half of it beyond the length at which writers wait for readers.
    int held_up = 0;
    for (int time = 0; time < 60; ++time) {
        writer.Define("insert into page values (zeroblob(2000000))");
        const auto began = Clock::now();
        checkpoints.Committed(writer);
        held_up += Clock::now() - began >= 95ms;
    }
    EXPECT_GE(held_up, 1) << "it never waits, so the log would grow without end";
    EXPECT_LE(held_up, 3);
}

}  // namespace
}  // namespace storage
