#include "storage/sqlite/sqlite_flusher.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <future>
#include <thread>

#include "storage/test_database.h"

namespace {

enum class Disk { Works, Waits, Fails };
std::atomic<Disk> disk = Disk::Works;

}  // namespace

// Takes the place of the system's in this program.
extern "C" int fdatasync(int file) {
    while (disk == Disk::Waits) std::this_thread::yield();
    if (disk == Disk::Works) return static_cast<int>(syscall(SYS_fdatasync, file));
    errno = EIO;
    return -1;
}

namespace storage {
namespace {

using namespace std::chrono_literals;

void Create(Database& database) {
    database.Write([](Connection& connection) { connection.Execute("create table word (text text)"); });
}

void Add(Database& database, const std::string& word) {
    database.Write([&](Connection& connection) { connection.Execute("insert into word values (?)", word); });
}

std::int64_t Count(Database& database) {
    return database.Read(
        [](Connection& connection) { return connection.Value<std::int64_t>("select count(*) from word").value(); });
}

TEST(SqliteFlusherTest, NobodyIsToldBeforeItIsOnTheDisk) {
    const TestDatabase home;
    const auto database = OpenSqlite(home.File());
    Create(*database);
    disk = Disk::Waits;
    std::promise<void> told;
    database->WriteLater([](Connection& connection) { connection.Execute("insert into word values ('a')"); },
                         [&](std::exception_ptr) { told.set_value(); });
    auto waits = std::async(std::launch::async, [&] { Add(*database, "b"); });
    auto later = told.get_future();
    while (Count(*database) < 1) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(later.wait_for(50ms), std::future_status::timeout);
    EXPECT_EQ(waits.wait_for(50ms), std::future_status::timeout);
    disk = Disk::Works;
    later.get();
    waits.get();
    EXPECT_EQ(Count(*database), 2);
}

TEST(SqliteFlusherDeathTest, AServerWhoseDiskRefusesDataEnds) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const TestDatabase home;
    EXPECT_EXIT(
        {
            const auto database = OpenSqlite(home.File());
            Create(*database);
            Add(*database, "a");
            disk = Disk::Fails;
            Add(*database, "b");
        },
        testing::ExitedWithCode(2), "disk has refused");
}

}  // namespace
}  // namespace storage
