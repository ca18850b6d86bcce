/*
 * Checks against a real server what becomes of jobs in a shared transaction when one of them is
 * refused, blocked or cut off. `RunTogether` occupies every thread with a job that waits for a
 * promise in `hold_`, queues ten more and frees one thread, which draws them into its transaction.
 * `outcomes_` records how often each ran and how it ended, and `ExpectNeighboursStored` looks at
 * the nine that did nothing wrong. The database is reached through `relay_`, so that a test can
 * cut the connection.
 */
#include "storage/mysql/shared_transactions.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "storage/test_database.h"
#include "storage/test_relay.h"

// Ten jobs share a transaction, and one of them goes wrong.
namespace storage {
namespace {

using namespace std::chrono_literals;

struct Entry {
    std::int64_t id = 0;
    std::int64_t number = 0;
    std::string text;

    static Layout Table() {
        // Both limits serve to provoke failures: a text of 21 characters is refused, and so is a
        // number that is already there.
        return {.table = "entry", .lengths = {{"text", 20}}, .indexes = {Unique("entry_uniq", {"number"})}};
    }
};
BOOST_DESCRIBE_STRUCT(Entry, (), (id, number, text))

constexpr int kJobs = 10;
// In the middle, so that the shared transaction holds work of other jobs before the failure.
constexpr int kOdd = 5;

void Append(Connection& connection, std::int64_t number, std::string text = {}) {
    Entry entry{.number = number, .text = std::move(text)};
    connection.Append(entry);
}

// What became of a job.
struct Outcome {
    // Atomic, because the database's threads count and the test reads.
    std::atomic<int> runs = 0;
    std::promise<void> over;
    std::future<void> result = over.get_future();
};

class SharedTransactionsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_ = std::make_unique<TestDatabase>(TestDatabase::Kind::Mysql);
        MysqlAddress address = TestDatabase::Address();
        // Only `database_` goes through the relay. Connections that a test opens with
        // `TestDatabase::Address()` reach the server directly.
        relay_ = std::make_unique<TestRelay>(address.port);
        address.port = relay_->Port();
        database_ = OpenMysql(address);
        database_->Prepare({TableOf<Entry>()});
    }

    void TearDown() override {
        // A job that is still held would keep the database from closing.
        for (std::promise<void>& one : hold_) one.set_value();
        database_.reset();
    }

    // Each job inserts its own number and that plus 100. `odd` is called by one in their middle.
    void RunTogether(const Database::Job& odd) {
        // While each thread is in another transaction, the jobs are queued. The first one that goes on takes them all.
        for (std::promise<void>& one : hold_) {
            // The held job is the first of the transaction that the ten join, so it runs again
            // when that is undone. The flag must therefore outlive this loop, and the future must
            // allow a second wait.
            const auto has_begun = std::make_shared<std::atomic<bool>>(false);
            database_->WriteLater(
                [has_begun, until = one.get_future().share()](Connection&) {
                    *has_begun = true;
                    has_begun->notify_one();
                    // The time limit of the transaction starts after its first job, so waiting
                    // here takes nothing from the ten.
                    until.wait();
                },
                [](const std::exception_ptr&) {}, Isolation::Shared);
            has_begun->wait(false);
        }
        for (int number = 0; number < kJobs; ++number)
            database_->WriteLater(
                [this, number, odd](Connection& connection) {
                    ++outcomes_[number].runs;
                    Append(connection, number);
                    if (number == kOdd) odd(connection);
                    Append(connection, number + 100);
                },
                [this, number](const std::exception_ptr& failure) {
                    std::promise<void>& over = outcomes_[number].over;
                    failure ? over.set_exception(failure) : over.set_value();
                },
                Isolation::Shared);
        // The other thread stays held, so it can't take some of the ten. The promise is removed
        // because `TearDown` would otherwise set it a second time, which throws.
        hold_.back().set_value();
        hold_.pop_back();
    }

    // `runs`: how often the first job ran.
    void ExpectNeighboursStored(int runs) {
        for (int number = 0; number < kJobs; ++number) {
            if (number == kOdd) continue;
            // Stops here when a job isn't over, as `get` would wait without a limit.
            ASSERT_EQ(outcomes_[number].result.wait_for(3s), std::future_status::ready) << number << " is held up";
            EXPECT_NO_THROW(outcomes_[number].result.get()) << number;
            EXPECT_EQ(Count(number), 2) << number;
        }
        // 1 when the shared transaction was committed, 2 when it was undone and the job ran alone.
        // Only the first job is sure to have been in it: those behind the odd one may still have
        // been queued when it failed.
        EXPECT_EQ(outcomes_[0].runs, runs);
    }

    // Of both rows.
    std::int64_t Count(std::int64_t number) {
        // Reads on another connection, so only committed rows count: for 5 these are 5 and 105.
        return database_->Read([&](Connection& connection) {
            return connection.Count<Entry>("where number in (?,?)", number, number + 100);
        });
    }

    std::unique_ptr<TestDatabase> home_;
    std::unique_ptr<TestRelay> relay_;
    std::array<Outcome, kJobs> outcomes_;
    std::vector<std::promise<void>> hold_ = std::vector<std::promise<void>>(SharedTransactions::kMaxAtOnce);
    // Declared last, so it is destroyed before what its jobs refer to.
    std::unique_ptr<Database> database_;
};

TEST_F(SharedTransactionsTest, OneTransactionTakesAll) {
    RunTogether([](Connection&) {});
    ExpectNeighboursStored(1);
    EXPECT_EQ(Count(kOdd), 2);
    // The other threads are still held, so this gets the same connection.
    std::promise<std::int64_t> statements;
    database_->WriteLater(
        [&](Connection& connection) {
            const auto rows = connection.Run("show session status like 'Com_insert'", {});
            statements.set_value(rows->Next() ? rows->Integer(1) : 0);
        },
        [](const std::exception_ptr&) {}, Isolation::Shared);
    EXPECT_EQ(statements.get_future().get(), 2) << "20 rows are one statement with 16 and one with 4";
    const auto numbers = database_->Read(
        [](Connection& connection) { return connection.List<int>("select number from entry order by id"); });
    // Row 6 has the number 3 and row 7 has 103, as each job appends its two rows in succession.
    for (std::size_t at = 0; at < numbers.size(); ++at)
        EXPECT_EQ(numbers[at], at / 2 + at % 2 * 100) << "ids follow the order in which rows were appended";
}

TEST_F(SharedTransactionsTest, ARefusedJobFailsAlone) {
    RunTogether([](Connection& connection) { Append(connection, -1, std::string(21, 'x')); });
    ExpectNeighboursStored(2);
    try {
        outcomes_[kOdd].result.get();
        ADD_FAILURE() << "the column holds 20 characters";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), R"("text" is too long: at most 20 characters)");
    }
    // The row with 5 was appended before the refusal and is undone with it.
    EXPECT_EQ(Count(kOdd), 0);
}

TEST_F(SharedTransactionsTest, AJobThatHandlesItsFailureKeepsTheRest) {
    Entry taken{.number = -1};
    database_->Write([&](Connection& connection) { connection.Insert(taken); });
    RunTogether([](Connection& connection) {
        Append(connection, -1);
        // The rows travel together, so the duplicate shows only when this query sends them. The
        // job swallows that failure, but `RequireTransaction` raises it again. Alone, the rows
        // travel together once more, and only the next attempt sends each by itself.
        EXPECT_THROW(connection.Count<Entry>("where number=1"), base::Error);
    });
    ExpectNeighboursStored(2);
    // Sent by itself, the row is refused before the job goes on.
    EXPECT_THROW(outcomes_[kOdd].result.get(), DuplicateKey);
    EXPECT_EQ(Count(kOdd), 0);
}

TEST_F(SharedTransactionsTest, AJobThatMustWaitForALockWaitsAlone) {
    MysqlConnection other(TestDatabase::Address(), MysqlConnection::Use::WriteRows);
    other.Execute("insert into entry (number, text) values (-1, '')");
    RunTogether([](Connection& connection) { Append(connection, -1); });
    ExpectNeighboursStored(2);
    // The neighbours are stored while the odd job still waits for the uncommitted -1.
    EXPECT_EQ(outcomes_[kOdd].result.wait_for(0s), std::future_status::timeout);
    // The rollback removes the -1, so the waiting insert finds no duplicate and succeeds.
    other.Leave();
    EXPECT_NO_THROW(outcomes_[kOdd].result.get());
    EXPECT_EQ(Count(kOdd), 2);
}

// The other transaction waits for a row of the first job, and the odd one for a row of the other transaction.
TEST_F(SharedTransactionsTest, ADeadlockEnds) {
    MysqlConnection other(TestDatabase::Address(), MysqlConnection::Use::WriteRows);
    other.Execute("insert into entry (number, text) values (-1, '')");
    std::future<void> crossing;
    RunTogether([&](Connection& connection) {
        // The odd job runs again after the deadlock, and must not start a second crossing.
        if (!crossing.valid()) {
            connection.Count<Entry>("where number=0");  // sends what was appended
            crossing = std::async(std::launch::async, [&] {
                try {
                    other.Execute("insert into entry (number, text) values (0, '')");
                } catch (const base::Error&) {
                }
                other.Leave();
            });
            // Gives the other insert time to reach the server and wait for the row with 0.
            // Appending -1 afterwards closes the circle.
            std::this_thread::sleep_for(100ms);
        }
        Append(connection, -1);
    });
    // Awaited before `crossing` is used, which a thread of the database sets.
    EXPECT_NO_THROW(outcomes_[kOdd].result.get());
    crossing.wait();
    ExpectNeighboursStored(2);
    EXPECT_EQ(Count(kOdd), 2);
}

TEST_F(SharedTransactionsTest, AConnectionThatEndsBeforeTheCommitIsReplaced) {
    std::atomic<bool> was_cut = false;
    RunTogether([&](Connection& connection) {
        // Cuts the connection in the first run only, so that the repetition can succeed.
        if (was_cut.exchange(true)) return;
        relay_->Set(TestRelay::State::Down);
        EXPECT_THROW(connection.Count<Entry>("where number=0"), Unavailable);
        // Restored before the job returns, since all the jobs then need new connections.
        relay_->Set(TestRelay::State::Up);
    });
    ExpectNeighboursStored(2);
    EXPECT_NO_THROW(outcomes_[kOdd].result.get());
    EXPECT_EQ(Count(kOdd), 2);
}

TEST_F(SharedTransactionsTest, AnUnclearCommitIsUnclearForEach) {
    // The job itself succeeds; it is the commit of all ten that gets no answer.
    RunTogether([&](Connection&) { relay_->Set(TestRelay::State::CutsCommits); });
    for (int number = 0; number < kJobs; ++number) {
        EXPECT_THROW(outcomes_[number].result.get(), UnclearCommit) << number;
        EXPECT_EQ(outcomes_[number].runs, 1) << "a second run could store it twice";
    }
    relay_->Set(TestRelay::State::Up);
    for (int number = 0; number < kJobs; ++number) EXPECT_EQ(Count(number), 2) << "the commit had reached the server";
}

}  // namespace
}  // namespace storage
