/*
 * Checks on a real database file that commits stay quick while an unfinished read keeps the log
 * growing, and that the log begins anew once that read has ended.
 */
#include "storage/sqlite/sqlite_checkpoints.h"

#include <gtest/gtest.h>

#include "storage/test_database.h"

namespace storage {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(SqliteCheckpointsTest, ALongReadHoldsNoWriterUpAndTheLogBeginsAnewAfterIt) {
    const TestDatabase home;
    home.Open();
    SqliteConnection writer(home.File(), SqliteConnection::Use::Write);
    writer.Define("create table page (text blob)");
    writer.Define("insert into page values (zeroblob(10)), (zeroblob(10))");
    SqliteCheckpoints checkpoints(home.File(), Contents::Original);
    SqliteConnection reader(home.File(), SqliteConnection::Use::Read);
    auto rows = reader.Run("select text from page", {});
    // One step of two rows leaves the statement unfinished, so its snapshot stays in use until
    // `rows` is destroyed.
    ASSERT_TRUE(rows->Next());

    const auto write = [&](int size) {
        writer.Define("insert into page values (zeroblob(" + std::to_string(size) + "))");
        const auto began = Clock::now();
        checkpoints.Committed(writer);
        return Clock::now() - began;
    };
    for (int time = 0; time < 60; ++time) EXPECT_LT(write(2'000'000), 95ms);
    const int pages = writer.LogPages();
    EXPECT_GT(pages, 20'000);

    // LogPages changes with this writer's own commits, so the loop must go on writing to see the
    // shorter log.
    rows.reset();
    const auto deadline = Clock::now() + 20s;
    while (writer.LogPages() >= pages && Clock::now() < deadline) {
        EXPECT_LT(write(10'000), 95ms);
        std::this_thread::sleep_for(1ms);
    }
    EXPECT_LT(writer.LogPages(), pages);
}

}  // namespace
}  // namespace storage
