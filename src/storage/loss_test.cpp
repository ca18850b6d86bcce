/*
 * Breaks storage in the middle of work and checks what is left: a writing child process is killed,
 * SQLite runs out of pages, a database is copied while it is open, and MySQL connections are cut
 * or go silent. Several tests let a job write its number in two rows, so a count other than two
 * betrays a job that was lost or stored by half. The LossTest fixture runs the same test on SQLite
 * and MySQL, while the other tests concern one of them. Those that need a MySQL server are skipped
 * where none is configured.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "base/test_torture.h"
#include "storage/test_database.h"
#include "storage/test_relay.h"

// What is left when a process, a disk or a connection goes away in the middle.
namespace storage {
namespace {

struct Entry {
    std::int64_t id = 0;
    // The job that wrote the row. Both rows of a job carry the same number.
    std::int64_t number = 0;
    std::string text;

    static Layout Table() { return {.table = "entry", .indexed = {"number"}}; }
};
BOOST_DESCRIBE_STRUCT(Entry, (), (id, number, text))

void AddTwice(Connection& connection, std::int64_t number, std::size_t size = 50) {
    // Two statements rather than one, so that a failure can fall between the halves.
    for (int half = 0; half < 2; ++half) {
        Entry entry{.number = number, .text = std::string(size, 'x')};
        connection.Insert(entry);
    }
}

// In a transaction that it shares with other threads' jobs.
void AppendTwice(Database& database, std::int64_t number) {
    // Shared with the callback, because the waiting thread may leave this function as soon as the
    // value is set, while set_value is still running.
    const auto over = std::make_shared<std::promise<void>>();
    // A failure ends the whole process, so the wait below returns only after a success.
    database.WriteLater(
        [number](Connection& connection) {
            for (int half = 0; half < 2; ++half) {
                Entry entry{.number = number, .text = std::string(50, 'x')};
                connection.Append(entry);
            }
        },
        [over](const std::exception_ptr& failure) { failure ? std::abort() : over->set_value(); }, Isolation::Shared);
    over->get_future().wait();
}

class LossTest : public testing::TestWithParam<TestDatabase::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == TestDatabase::Kind::Mysql && !TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_ = std::make_unique<TestDatabase>(GetParam());
        // The handle isn't kept: the child opens its own after the fork, as only the forking
        // thread goes on in a child.
        home_->Open()->Prepare({TableOf<Entry>()});
    }
    std::unique_ptr<TestDatabase> home_;
};

// Writes from many threads until it is killed, and reports each job that was acknowledged.
[[noreturn]] void WriteForEver(const TestDatabase& home, int report, std::int64_t first) {
    const auto database = home.Open();
    // Shared by the eight threads, so no two jobs of a child get the same number.
    std::atomic<std::int64_t> next = first;
    std::vector<std::thread> threads;
    for (int at = 0; at < 8; ++at)
        threads.emplace_back([&, at] {
            while (true) {
                const std::int64_t number = next++;
                // Odd threads append in shared transactions and even ones use a plain Write, so
                // one kill can cut off both kinds.
                if (at % 2) AppendTwice(*database, number);
                else database->Write([&](Connection& connection) { AddTwice(connection, number); });
                // Comes after the job has returned, so a number in the pipe stands for an
                // acknowledged job. Writes this small are atomic on a pipe, so the threads'
                // numbers don't mix. A kill just before this line leaves a stored job unreported,
                // which the test allows.
                if (write(report, &number, sizeof number) != sizeof number) std::abort();
            }
        });
    while (true) pause();
}

TEST_P(LossTest, AKilledProcessLosesNothingThatItAcknowledged) {
    std::mt19937 random = base::TortureRandom();
    std::set<std::int64_t> acknowledged;
    for (int round = 0; round < 4 * base::TortureFactor(); ++round) {
        int report[2];
        ASSERT_EQ(pipe(report), 0);
        const pid_t child = fork();
        // Round 0 counts from 1,000,000 and round 1 from 2,000,000, so rounds don't reuse numbers
        // as long as a child starts fewer than a million jobs. A reused number would be found four
        // times instead of twice.
        if (child == 0) WriteForEver(*home_, report[1], (round + 1) * 1'000'000);
        // While the parent held this end open, the reads after the kill would never come to an end
        // of file.
        close(report[1]);
        std::int64_t number = 0;
        // Waits for the first acknowledged job, so that the kill hits a child that is already
        // writing. A child that died early gives 0 bytes and fails here.
        ASSERT_EQ(read(report[0], &number, sizeof number), ssize_t(sizeof number));
        acknowledged.insert(number);
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 100));
        kill(child, SIGKILL);
        // The pipe outlives the child and still holds what it reported. The loop below drains that
        // until the end of file.
        waitpid(child, nullptr, 0);
        while (read(report[0], &number, sizeof number) == ssize_t(sizeof number)) acknowledged.insert(number);
        close(report[0]);

        const auto numbers = home_->Open()->Write(  // a write also waits for the server to undo what was cut off
            [](Connection& connection) { return connection.List<std::int64_t>("select number from entry"); });
        const std::multiset<std::int64_t> kept(numbers.begin(), numbers.end());
        // The set grows over the rounds, so each round also checks that later kills and recoveries
        // did no harm to earlier jobs.
        for (const auto wanted : acknowledged) ASSERT_EQ(kept.count(wanted), 2u) << wanted << " was acknowledged";
        // Covers the jobs that were stored but not reported: they may be there, but only whole.
        for (const auto found : kept) ASSERT_EQ(kept.count(found), 2u) << "half of job " << found;
    }
}

INSTANTIATE_TEST_SUITE_P(Sqlite, LossTest, testing::Values(TestDatabase::Kind::Sqlite));
INSTANTIATE_TEST_SUITE_P(Mysql, LossTest, testing::Values(TestDatabase::Kind::Mysql));

TEST(SqliteLossTest, AFullDiskFailsOnlyTheJobsThatWereInTheTransaction) {
    const TestDatabase home;
    const auto database = home.Open();
    database->Prepare({TableOf<Entry>()});
    // The limit belongs to a connection and isn't stored in the file, so it is set from within a
    // write job.
    database->Write([](Connection& connection) {
        // SQLite then behaves as it does on a disk that has room for 300 pages.
        EXPECT_TRUE(connection.Run("pragma max_page_count=300", {})->Next());
    });
    std::atomic<int> refused = 0;
    std::vector<std::set<std::int64_t>> kept(8);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            for (int job = 0; job < 40; ++job) {
                const std::int64_t number = thread * 1000 + job;
                // Jobs 9, 19, 29 and 39 of each thread are large, which makes 32 in all.
                const bool large = job % 10 == 9;
                try {
                    database->Write([&](Connection& connection) {
                        AddTwice(connection, number);
                        try {
                            // With pages of 4096 bytes, 300 pages are about 1.2 MB, so not even
                            // one of these texts fits.
                            if (large) AddTwice(connection, number, 2'000'000);
                        } catch (const base::Error&) {
                            // A job that goes on after the loss must not get a half of it stored.
                            AddTwice(connection, number);
                        }
                    });
                    // A large job must fail as a whole, even though it caught the error itself and
                    // its last inserts may have succeeded.
                    EXPECT_FALSE(large);
                    // Each thread touches only its own set, so no lock is needed.
                    kept[thread].insert(number);
                } catch (const base::Error& error) {
                    EXPECT_EQ(error.what(), kUnavailable);
                    ++refused;
                }
            }
        });
    for (auto& thread : threads) thread.join();
    // The 32 large jobs must fail. Small ones may be refused too, so this is a lower bound.
    EXPECT_GE(refused, 32);
    const auto numbers = database->Read(
        [](Connection& connection) { return connection.List<std::int64_t>("select number from entry"); });
    std::multiset<std::int64_t> expected;
    for (const auto& mine : kept)
        for (const auto number : mine) expected.insert({number, number});
    // Equality checks both directions: acknowledged jobs are there twice, and refused ones left no
    // row.
    EXPECT_EQ(std::multiset<std::int64_t>(numbers.begin(), numbers.end()), expected);
    // More than 50 jobs must have succeeded, or the comparison above would say little.
    EXPECT_GT(expected.size(), 100u);
}

// A word that fills more pages than SQLite keeps in memory, changes most of them twice, and is refused then.
constexpr const char* kLargeWord =
    "create trigger large after insert on word when new.text='large' begin "
    "insert into page select value, hex(randomblob(1500)) from json_each((select json_group_array(i) from "
    "(with recursive n(i) as (select 1 union all select i+1 from n where i<3000) select i from n))); "
    "update page set text=text||'a' where id>600; update page set text=text||'b' where id>600; "
    "select raise(abort, 'refused'); end";

TEST(SqliteLossTest, AKillAfterALargeFailureLosesNothing) {
    using Jobs = std::vector<Database::Job>;
    const auto add = [](Connection& connection) { connection.Execute("insert into word values ('kept')"); };
    const auto add_large = [](Connection& connection) { connection.Execute("insert into word values ('large')"); };
    // The trigger's raise(abort) undoes the failed statement but leaves the transaction open, so
    // the word added afterwards can still be stored.
    const auto go_on = [&](Connection& connection) {
        EXPECT_THROW(add_large(connection), base::Error);
        add(connection);
    };
    const auto refuse = [](Connection&) { throw base::Error(base::codes::kInternal, "refused"); };
    const std::pair<const char*, Jobs> cases[] = {{"jobs fail beside others", {refuse, add_large, add}},
                                                  {"a job goes on after its failure", {go_on}}};
    for (const auto& [name, jobs] : cases) {
        const TestDatabase home;
        const auto database = home.Open();
        database->Write([](Connection& connection) {
            connection.Execute("create table page (id integer primary key, text text)");
            connection.Execute("create table word (text text)");
            connection.Execute(kLargeWord);
        });
        // The first holds the writer until the others wait, so that they share a transaction.
        std::promise<void> all_wait;
        std::promise<void> over;
        database->WriteLater([&](Connection&) { all_wait.get_future().wait(); }, [](const std::exception_ptr&) {});
        for (const Database::Job& job : jobs) database->WriteLater(job, [](const std::exception_ptr&) {});
        all_wait.set_value();
        // In either case one 'kept' word comes from the jobs above, and these add three, which
        // makes the 4 expected below. A 'large' word that survived would raise the count.
        for (int count = 0; count < 3; ++count) database->Write(add);

        const TestDatabase copy;  // what a killed process leaves
        // Copied while the database is still open, so commits that are only in the write-ahead log
        // must be recovered from it. The "-shm" file isn't needed, as SQLite rebuilds it from the
        // log.
        for (const char* suffix : {"", "-wal"}) std::filesystem::copy_file(home.File() + suffix, copy.File() + suffix);
        EXPECT_EQ(copy.Open()->Read([](Connection& connection) {
            return connection.Value<std::int64_t>("select count(*) from word").value();
        }),
                  4)
            << name;
    }
}

TEST(SqliteLossTest, OtherAccountsCannotReadTheFiles) {
    const TestDatabase home;
    const auto modes = [&] {
        // Stays open during the checks, because SQLite removes "-wal" and "-shm" when the last
        // connection closes.
        const auto database = home.Open();
        database->Prepare({TableOf<Entry>()});
        std::set<int> found;
        for (const char* suffix : {"", "-wal", "-shm"}) {
            struct stat file {};
            EXPECT_EQ(stat((home.File() + suffix).c_str(), &file), 0) << suffix;
            found.insert(file.st_mode & 0777);
        }
        return found;
    };
    // Without a mask, the modes found are those that the storage code asked for. A strict mask
    // could make the test pass by itself.
    const mode_t before = umask(0);
    EXPECT_EQ(modes(), std::set<int>{0600});
    chmod(home.File().c_str(), 0777);
    EXPECT_EQ(modes(), std::set<int>{0600}) << "a file that an older version left open to all";
    // The mask belongs to the whole process, so later tests would inherit the change.
    umask(before);
}

TEST(SqliteLossTest, AFileThatIsNoDatabaseIsLeftAlone) {
    const TestDatabase home;
    std::FILE* file = std::fopen(home.File().c_str(), "w");
    std::fputs("a letter to a friend, long enough to be looked at twice", file);
    std::fclose(file);
    EXPECT_THROW(home.Open(), base::Error);
    // The text has 55 bytes, so the failed opening neither emptied the file nor added to it.
    EXPECT_EQ(std::filesystem::file_size(home.File()), 55u);
}

TEST(MysqlLossTest, BrokenConnectionsAreReplaced) {
    if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
    const TestDatabase home(TestDatabase::Kind::Mysql);
    const auto database = home.Open();
    database->Prepare({TableOf<Entry>()});
    // A connection of its own, which the query below leaves out, so it survives its own kills.
    MysqlConnection killer(TestDatabase::Address(), MysqlConnection::Use::Schema);
    const auto kill_others = [&] {
        const auto others = killer.List<std::int64_t>(
            "select id from information_schema.processlist where db=database() and id<>connection_id()");
        // A connection may end between the listing and its kill, so an unknown thread is no
        // failure.
        for (const auto id : others) try {
                killer.Define(fmt::format("kill {}", id));
            } catch (const base::Error& error) {
                EXPECT_NE(error.Cause().find("Unknown thread"), std::string::npos) << "it ended by itself";
            }
    };
    int runs = 0;
    database->Write([](Connection& connection) { AddTwice(connection, 1); });
    kill_others();
    database->Write([&](Connection& connection) {
        AddTwice(connection, 2);
        // Only the first run cuts its own connection, between its two pairs. The job must then be
        // run again from its start.
        if (++runs == 1) kill_others();
        AddTwice(connection, 2);
    });
    EXPECT_EQ(runs, 2);
    kill_others();
    // The second run stored 2 + 2 rows. A count of 6 would mean that the first run's pair had
    // survived. The kill before this makes the read cope with a lost connection too.
    EXPECT_EQ(database->Read([](Connection& connection) { return connection.Count<Entry>("where number=2"); }), 4);
}

TEST(MysqlLossTest, ASilentServerHoldsOnlyOneThread) {
    if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
    using namespace std::chrono_literals;
    MysqlAddress address = TestDatabase::Address();
    TestRelay relay(address.port);
    address.port = relay.Port();
    const auto database = OpenMysql(address);
    const auto write = [&] { database->Write([](Connection&) {}); };
    relay.Set(TestRelay::State::Silent);
    // The threads below thus start on a database that has already met the silence.
    EXPECT_THROW(write(), Unavailable);

    std::atomic<int> failed = 0;
    {
        std::vector<std::jthread> threads;
        for (int count = 0; count < 8; ++count)
            threads.emplace_back([&] {
                EXPECT_THROW(write(), Unavailable);
                ++failed;
            });
        // Gives seven threads at least 3 seconds (300 times 10 ms) to fail while the eighth is
        // still held.
        for (int tries = 0; tries < 300 && failed < 7; ++tries) std::this_thread::sleep_for(10ms);
        EXPECT_EQ(failed, 7);
        // Must happen inside this block: the threads are joined at its end, and one of them is
        // still waiting for the silent server.
        relay.Set(TestRelay::State::Down);
    }
    relay.Set(TestRelay::State::Up);
    EXPECT_NO_THROW(write());
}

TEST(MysqlLossTest, ARefusedSignInDoesNotTellThePassword) {
    if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
    auto address = TestDatabase::Address();
    address.password = "s3cret";
    try {
        OpenMysql(address);
        FAIL() << "a wrong password";
    } catch (const base::Error& error) {
        EXPECT_EQ(error.what(), kUnavailable);
        // Pins the failure to the sign-in. A server that can't be reached would otherwise pass the
        // check for the password as well.
        EXPECT_NE(error.Cause().find("Access denied"), std::string::npos) << error.Cause();
        EXPECT_EQ(error.Cause().find("s3cret"), std::string::npos);
    }
}

}  // namespace
}  // namespace storage
