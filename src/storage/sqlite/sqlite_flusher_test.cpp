/*
 * Checks who is told and what survives when a disk is slow, refuses a flush or loses power. The
 * program's own fdatasync, pwrite64 and pwrite stand in for the system's: `disk` chooses how a
 * flush goes, and Platter keeps a second copy of the database and its log, with only the pages
 * that a flush has stored. The tests of StoreLeftLog start from a forked server that ended at a
 * refused flush, and then compare or open the platter's files.
 */
#include "storage/sqlite/sqlite_flusher.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <future>
#include <thread>

#include "base/files/file.h"
#include "base/files/files.h"
#include "storage/sqlite/sqlite_left_log.h"
#include "storage/test_database.h"

namespace {

enum class Disk { Works, Waits, Fails, FailsForFile };  // the last one still takes the log
// A forked child has its own copy, so what it sets here leaves the parent's disk working.
std::atomic<Disk> disk = Disk::Works;

// What a database and its log have on the disk: files with the same names in a folder of their own. Written pages get
// there with the next flush. When the disk refuses that, Linux keeps them in its memory and takes them for stored.
class Platter {
public:
    // Has to exist before a child is forked, since only then do both see the same marks.
    explicit Platter(const storage::TestDatabase& home) : home_(home) {
        void* shared = mmap(nullptr, sizeof(Pages), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        written_ = new (shared) Pages();  // child processes write to it, too
        std::filesystem::create_directory(Folder());
        now = this;
    }
    ~Platter() { now = nullptr; }

    std::filesystem::path Folder() const { return home_.Folder() / "platter"; }

    // Marks the pages that the bytes touch, also in part: 4096 bytes at offset 4152 end at 8248
    // and mark pages 1 and 2. There are marks for 1000 pages, so neither file may grow past
    // 4,096,000 bytes.
    void Write(int file, std::size_t size, off_t offset) {
        const std::string name = NameOf(file);
        if (name.empty()) return;
        const std::size_t end = (static_cast<std::size_t>(offset) + size + kPage - 1) / kPage;
        for (std::size_t page = static_cast<std::size_t>(offset) / kPage; page < end; ++page)
            PagesOf(name)[page] = true;
    }

    void Flush(int file, bool is_refused) {
        const std::string name = NameOf(file);
        if (name.empty()) return;
        const base::File stored(::open((Folder() / name).c_str(), O_RDWR | O_CREAT, 0600));
        const base::File memory(::open((home_.Folder() / name).c_str(), O_RDONLY));
        for (std::size_t page = 0; page < kPages; ++page) {
            // The mark goes even when the flush is refused, so a later flush passes the page over
            // unless it is written again. That is how the loss stays hidden.
            if (!PagesOf(name)[page].exchange(false) || is_refused) continue;
            const std::string bytes = memory.ReadAt(page * kPage, kPage).value();
            syscall(SYS_pwrite64, stored.Number(), bytes.data(), bytes.size(), page * kPage);
        }
        if (!is_refused) std::filesystem::resize_file(Folder() / name, std::filesystem::file_size(memory.Path()));
    }

    static inline Platter* now = nullptr;

private:
    static constexpr std::size_t kPage = 4096;
    static constexpr std::size_t kPages = 1000;
    struct Pages {
        std::atomic<bool> ofFile[kPages];
        std::atomic<bool> ofLog[kPages];
    };

    std::atomic<bool>* PagesOf(const std::string& name) {
        return name.ends_with("-wal") ? written_->ofLog : written_->ofFile;
    }
    std::string NameOf(int file) const {
        const std::string path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file));
        return path == home_.File() || path == home_.File() + "-wal" ? std::filesystem::path(path).filename() : "";
    }

    const storage::TestDatabase& home_;
    Pages* written_;
};

}  // namespace

// These take the place of the system's in this program.
extern "C" int fdatasync(int file) {
    while (disk == Disk::Waits) std::this_thread::yield();
    const bool is_log =
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)).native().ends_with("-wal");
    const bool is_refused = disk == Disk::Fails || (disk == Disk::FailsForFile && !is_log);
    if (Platter::now) Platter::now->Flush(file, is_refused);
    // Straight to the kernel, since a call of fdatasync would end up here again.
    if (!is_refused) return static_cast<int>(syscall(SYS_fdatasync, file));
    errno = EIO;
    return -1;
}

extern "C" ssize_t pwrite64(int file, const void* data, size_t size, off64_t offset) {
    const ssize_t written = syscall(SYS_pwrite64, file, data, size, offset);
    if (Platter::now && written > 0) Platter::now->Write(file, static_cast<std::size_t>(written), offset);
    return written;
}
// Both names are needed: WriteAgain calls this one, and a write that went past them would leave
// its page unmarked.
extern "C" ssize_t pwrite(int file, const void* data, size_t size, off_t offset) {
    return pwrite64(file, data, size, offset);
}

namespace storage {
namespace {

using namespace std::chrono_literals;

void Create(Database& database) {
    database.Write([](Connection& connection) { connection.Execute("create table word (text text)"); });
}

// Write returns once the word is flushed, so with a waiting disk this blocks.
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
    // The count has shown that a word is committed and can be read, yet neither the callback nor
    // the blocked caller may have heard of it.
    EXPECT_EQ(later.wait_for(50ms), std::future_status::timeout);
    EXPECT_EQ(waits.wait_for(50ms), std::future_status::timeout);
    disk = Disk::Works;
    later.get();
    waits.get();
    EXPECT_EQ(Count(*database), 2);
}

TEST(SqliteFlusherDeathTest, AServerWhoseDiskRefusesDataEnds) {
    // In this style the child runs the program anew up to the statement, so it inherits no locks
    // of threads that a fork leaves behind.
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

// A server whose disk has refused a flush, and with it some pages that SQLite finds in its log all the same.
class StoreLeftLogTest : public testing::Test {
protected:
    void SetUp() override {
        const pid_t server = fork();
        if (server == 0) {
            const auto database = home_.Open();
            Create(*database);
            Add(*database, "before");
            disk = Disk::Fails;
            // Takes several pages, whose marks are gone after the refusal although the files in
            // the home folder show them.
            Add(*database, std::string(10'000, 'x'));
            // Reached only if the refusal didn't end the process, and then status 0 fails the
            // check below.
            _exit(0);
        }
        int status = 0;
        waitpid(server, &status, 0);
        ASSERT_EQ(WEXITSTATUS(status), 2);
    }
    void TearDown() override { disk = Disk::Works; }

    const TestDatabase home_;
    const Platter platter_{home_};
    const std::string log_ = home_.File() + "-wal";
};

TEST_F(StoreLeftLogTest, WhatTheNextServerAcknowledgesOutlastsALossOfPower) {
    StoreLeftLog(home_.File());
    EXPECT_FALSE(std::filesystem::exists(log_));
    const auto database = home_.Open();
    Add(*database, "after");

    // As after a loss of power, the new server gets only what the platter has. The three words are
    // "before", the long one and "after".
    const TestDatabase left;
    std::filesystem::copy(platter_.Folder(), left.Folder());
    EXPECT_EQ(Count(*left.Open()), 3);
}

TEST_F(StoreLeftLogTest, ADiskThatRefusesItAgainEndsTheStartAndHasTheWholeLogByThen) {
    disk = Disk::FailsForFile;
    EXPECT_THROW(StoreLeftLog(home_.File()), Unavailable);
    // The log was stored before the file was, so the next start can try again.
    EXPECT_EQ(base::ReadFile(platter_.Folder() / "test.db-wal"), base::ReadFile(log_));
    disk = Disk::Fails;
    EXPECT_THROW(StoreLeftLog(home_.File()), Unavailable);
}

// SQLite then goes by what the last process has noted as moved.
TEST_F(StoreLeftLogTest, WhatWasMovedIsMovedAgainAlsoWhileAnotherProgramKeepsTheFileOpen) {
    SqliteConnection another(home_.File(), SqliteConnection::Use::Read);
    auto rows = another.Run("select text from word", {});
    ASSERT_TRUE(rows->Next());
    const pid_t server = fork();
    if (server == 0) {
        SqliteConnection writer(home_.File(), SqliteConnection::Use::Write);
        writer.Define("insert into word values ('later')");  // so that a part of the log can't be moved yet
        disk = Disk::FailsForFile;
        // Moves pages as far as the open read allows, and their flush is then refused. Status 2
        // stands for just that: had nothing been moved or the flush gone well, it would be 0.
        const int moved = writer.Checkpoint(SQLITE_CHECKPOINT_PASSIVE).pages;
        _exit(moved > 0 && !writer.FlushFile() ? 2 : 0);
    }
    int status = 0;
    waitpid(server, &status, 0);
    ASSERT_EQ(WEXITSTATUS(status), 2);
    // Ends the read, so that the whole log can be moved, though `another` still has the file open.
    rows.reset();
    StoreLeftLog(home_.File());
    EXPECT_EQ(base::ReadFile(platter_.Folder() / "test.db"), base::ReadFile(home_.File()));
}

TEST_F(StoreLeftLogTest, ABackupHoldsNoStartUpAndNothingIsLostMeanwhile) {
    SqliteConnection backup(home_.File(), SqliteConnection::Use::Read);
    auto rows = backup.Run("select text from word", {});
    ASSERT_TRUE(rows->Next());
    // The read is still going on, so the log can't be counted on to be emptied here. The file and
    // the log on the platter must hold all three words together.
    StoreLeftLog(home_.File());
    const auto database = home_.Open();
    Add(*database, "after");

    const TestDatabase left;
    std::filesystem::copy(platter_.Folder(), left.Folder());
    EXPECT_EQ(Count(*left.Open()), 3);
}

}  // namespace
}  // namespace storage
