/*
 * Puts random transactions through one writer and compares what others see with a map of the
 * committed words. After each round a fresh connection reads the file, and every tenth round a
 * copy of the file and its log is opened as well, both before the transaction ends and after.
 * Rollbacks, restarted logs and commits of a second connection come in between, so that leftovers
 * in the writer's own state would show.
 */
#include "storage/sqlite/sqlite_log_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <random>

#include "base/test_torture.h"
#include "storage/sqlite/sqlite_connection.h"
#include "storage/test_database.h"

namespace storage {
namespace {

using Words = std::map<std::int64_t, std::string>;

Words In(const std::string& file, SqliteConnection::Use use) {
    SqliteConnection connection(file, use);
    EXPECT_EQ(connection.Value<std::string>("pragma integrity_check"), "ok");
    Words words;
    for (const auto rows = connection.Run("select id, text from word", {}); rows->Next();)
        words[rows->Integer(0)] = rows->Text(1);
    return words;
}

// What the next process finds when this one is killed now.
Words Left(const TestDatabase& home) {
    const TestDatabase copy;
    // The shared index is left out, so SQLite has to rebuild it from the log, as after a kill.
    for (const char* suffix : {"", "-wal"}) std::filesystem::copy_file(home.File() + suffix, copy.File() + suffix);
    return In(copy.File(), SqliteConnection::Use::Write);
}

TEST(SqliteLogFileTest, OthersFindEachTransactionWholeAndOnlyOnceItIsCommitted) {
    std::mt19937 random = base::TortureRandom();
    const TestDatabase home;
    home.Open();  // makes the file
    SqliteConnection writer(home.File(), SqliteConnection::Use::Write);
    // With so little memory SQLite writes pages before the transaction ends, reads them again and changes them there.
    writer.Define("pragma cache_size=4");
    writer.Define("create table word (id integer primary key, text text)");
    SqliteConnection another(home.File(), SqliteConnection::Use::Write);
    Words committed;
    for (int round = 0; round < 100 * base::TortureFactor(); ++round) {
        Words words = committed;
        writer.Control("begin immediate");
        // Counts down to zero, so there are 1 to 40 changes, and with 200 ids many replace earlier
        // words.
        for (int change = random() % 40; change >= 0; --change) {
            const std::int64_t id = random() % 200;
            const std::string text(random() % 3000, static_cast<char>('a' + random() % 26));
            const bool is_undone = random() % 8 == 0;
            if (is_undone) writer.Control("savepoint undone");
            writer.Execute("insert or replace into word values (?,?)", id, text);
            if (is_undone) writer.Control("rollback to undone");
            else words[id] = text;
        }
        const bool is_killed = round % 10 == 0;
        // Pages of the open transaction may be in the log by now, but without a commit the copy
        // has to show the previous state.
        ASSERT_TRUE(!is_killed || Left(home) == committed) << "within round " << round;
        if (random() % 5 == 0) {
            writer.Control("rollback");
        } else {
            writer.Commit();
            committed = words;
        }
        ASSERT_EQ(In(home.File(), SqliteConnection::Use::Read), committed) << "round " << round;
        ASSERT_TRUE(!is_killed || Left(home) == committed) << "after round " << round;
        // The next transaction then writes the log from its beginning again, over old pages.
        if (random() % 20 == 0) writer.Checkpoint(SQLITE_CHECKPOINT_RESTART);
        // The log changes without the writer, whose next commit must not write over these pages.
        if (random() % 4 == 0) {
            another.Control("begin immediate");
            another.Execute("insert or replace into word values (1,?)", std::string("of another program"));
            another.Commit();
            committed[1] = "of another program";
        }
    }
}

}  // namespace
}  // namespace storage
