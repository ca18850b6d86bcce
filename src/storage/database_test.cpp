/*
 * Puts one set of database tests through SQLite and MySQL alike, so that both keep the same
 * promises on values, names, failures, snapshots and concurrent writes. Each test gets a
 * TestDatabase of its own with the tables of Note and Account, which SetUp prepares from their
 * Layout and their described members. Add and Names are the short way in and out. The last test is
 * for SQLite alone and checks the order in which its writer takes waiting jobs.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "base/test_torture.h"
#include "storage/test_database.h"

namespace storage {
namespace {

struct Note {
    std::int64_t id = 0;
    std::string name;
    std::string text;
    std::int64_t size = 0;
    double weight = 0;
    bool isOpen = false;
    base::Time endAt;
    base::Time createAt;
    base::Time updateAt;

    static Layout Table() {
        // The tests that expect DuplicateKey rely on this unique index, and the one for a name
        // that is too long on the 100.
        return {.table = "note", .lengths = {{"name", 100}}, .indexes = {Unique("note_name", {"name"})}};
    }
    // Save leaves this column alone; a plain Update can still change it.
    static constexpr std::string_view kStaying[] = {"size"};
};
// Records are read and written by this list, column by column, so a new member has to be added
// here too.
BOOST_DESCRIBE_STRUCT(Note, (), (id, name, text, size, weight, isOpen, endAt, createAt, updateAt))

struct Account {
    std::int64_t id = 0;
    std::int64_t balance = 0;

    static Layout Table() { return {.table = "account"}; }
};
BOOST_DESCRIBE_STRUCT(Account, (), (id, balance))

Note Named(std::string name) {
    Note note;
    note.name = std::move(name);
    return note;
}

class DatabaseTest : public testing::TestWithParam<TestDatabase::Kind> {
protected:
    void SetUp() override {
        // A skip in SetUp also keeps the test's body from running, so no test meets a null
        // `database_`.
        if (GetParam() == TestDatabase::Kind::Mysql && !TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_ = std::make_unique<TestDatabase>(GetParam());
        database_ = home_->Open();
        database_->Prepare({TableOf<Note>(), TableOf<Account>()});
    }

    // Takes a copy, because Insert writes the new id and the times into the record.
    std::int64_t Add(Note note) {
        return database_->Write([&](Connection& connection) { return connection.Insert(note); });
    }
    std::vector<std::string> Names() {
        return database_->Read(
            [](Connection& connection) { return connection.List<std::string>("select name from note order by id"); });
    }

    // Declared before the database, so that it is destroyed after it.
    std::unique_ptr<TestDatabase> home_;
    std::unique_ptr<Database> database_;
};

TEST_P(DatabaseTest, KeepsEveryValueExactly) {
    // Quotes, a backslash and the wildcards of `like` would show a value pasted into the SQL; the
    // emoji takes four bytes in UTF-8.
    Note note = Named("O'Brien \\ \"%_!\" \xF0\x9F\x9A\x80 \xC3\xA9");
    // The explicit length keeps the zero byte, so the text is 3,000,003 bytes long and must not
    // end at the "a".
    note.text = std::string(3'000'000, 'x') + std::string("a\0b", 3);
    note.size = std::numeric_limits<std::int64_t>::min() + 1;
    // This gives 0.30000000000000004, which a column or a conversion with fewer digits would turn
    // into 0.3.
    note.weight = 0.1 + 0.2;
    note.isOpen = true;
    note.endAt = base::TimeFromText("2026-03-02 09:05:07.123");
    note.id = Add(note);

    const auto found = database_->Read([&](Connection& connection) {
        return connection.Find<Note>("where name=? and end_at=?", note.name, note.endAt);
    });
    ASSERT_TRUE(found);
    EXPECT_EQ(found->id, note.id);
    // Not EXPECT_EQ, which would print megabytes when the texts differ.
    EXPECT_TRUE(found->text == note.text);
    EXPECT_EQ(found->size, note.size);
    EXPECT_EQ(found->weight, note.weight);
    EXPECT_TRUE(found->isOpen);
    EXPECT_EQ(found->endAt, note.endAt);
    EXPECT_LT(base::Now() - found->createAt, std::chrono::minutes(1));

    // Lists and charts compare and show times as text, so both databases have to write them the same way.
    database_->Write([&](Connection& connection) {
        // 07.123 becomes 07.000: the text must keep its three decimals even when they are zeros.
        connection.Update<Note>("end_at=?", note.endAt - std::chrono::milliseconds(123));
    });
    database_->Read([](Connection& connection) {
        EXPECT_EQ(connection.Value<std::string>("select end_at from note where end_at>='2026-03-02'"),
                  "2026-03-02 09:05:07.000");
        // Without a matching row Value returns an empty optional, not an empty text.
        EXPECT_FALSE(connection.Value<std::string>("select end_at from note where id=?", -1));
    });
}

TEST_P(DatabaseTest, ASaveWritesAllButWhatStays) {
    Note note = Named("first");
    note.size = 1;
    note.id = Add(note);
    const auto find = [&](Connection& connection) { return connection.Find<Note>("where id=?", note.id).value(); };
    const Note added = database_->Read(find);

    // The id and the size given here must not reach the row. The expected record takes both back
    // from the row as it was added, along with its time of creation.
    Note changed{
        .id = 7, .name = "second", .text = "x", .size = 2, .weight = 0.5, .isOpen = true, .endAt = base::Now()};
    database_->Write([&](Connection& connection) { connection.Save(changed, "where id=?", note.id); });
    changed.id = added.id;
    changed.size = added.size;
    changed.createAt = added.createAt;
    const Note saved = database_->Read(find);
    // Not strictly greater, since both writes may fall into the same millisecond.
    EXPECT_GE(saved.updateAt, added.updateAt);
    changed.updateAt = saved.updateAt;
    EXPECT_EQ(json::ToValue(saved), json::ToValue(changed));
}

TEST_P(DatabaseTest, ComparesNamesExactly) {
    // They differ only in case, in spaces at either end, or in how the same letter is encoded: "a"
    // with a combining ring against the single character. The unique index must accept them all.
    const std::vector<std::string> names = {"ann", "Ann", "ann ", " ann", "a\xCC\x8Ann", "\xC3\xA5nn", ""};
    for (const auto& name : names) Add(Named(name));
    for (const auto& name : names) {
        const auto found =
            database_->Read([&](Connection& connection) { return connection.Select<Note>("where name=?", name); });
        // A collation that ignores case or trailing spaces would find more than one row here.
        ASSERT_EQ(found.size(), 1u) << '"' << name << '"';
        EXPECT_EQ(found[0].name, name);
    }
    // The trailing space counts, and this very name is already there.
    EXPECT_THROW(Add(Named("ann ")), DuplicateKey);
}

TEST_P(DatabaseTest, FindsTextThatPeopleTypeAsItStands) {
    for (const char* name : {"100%", "100x", "a_b", "aXb", "wow!", "back\\slash", "Заказ", "übrig"}) Add(Named(name));
    const auto search = [&](const std::string& typed) {
        return database_->Read([&](Connection& connection) {
            return connection.List<std::string>(
                "select name from note where lower(name) like lower(?) escape '!' order by id", Containing(typed));
        });
    };
    // The pattern is "%0!%%": a zero and a real percent sign, so "100x" stays out.
    EXPECT_EQ(search("0%"), std::vector<std::string>{"100%"});
    EXPECT_EQ(search("A_B"), std::vector<std::string>{"a_b"});
    EXPECT_EQ(search("!"), std::vector<std::string>{"wow!"});
    EXPECT_EQ(search("\\"), std::vector<std::string>{"back\\slash"});
    EXPECT_EQ(search("заКА"), std::vector<std::string>{"Заказ"});
    EXPECT_EQ(search("ÜB"), std::vector<std::string>{"übrig"});
    // "U" with a combining diaeresis is composed into one character before the search, as in the
    // stored name.
    EXPECT_EQ(search("U\u0308B"), std::vector<std::string>{"übrig"});  // from a Mac's file name
    // The pattern "%%" matches every row.
    EXPECT_EQ(search("").size(), 8u);

    const auto place = [&](const char* typed) {
        return database_->Read([&](Connection& connection) {
            return connection.Value<std::int64_t>("select instr(name, ?) from note where name='übrig'", typed);
        });
    };
    // Positions count characters from 1: "ü" is the first and "b" the second. Counting bytes would
    // give 4, as "ü" takes two.
    EXPECT_EQ(place("rig"), 3);
    EXPECT_EQ(place(""), 1);
    EXPECT_EQ(place("x"), 0);
}

TEST_P(DatabaseTest, CountsMatchingRowsAndKeepsTheTimes) {
    const auto id = Add(Named("a"));
    const auto before = database_->Read([&](Connection& c) { return *c.Find<Note>("where id=?", id); });
    // Times are kept in milliseconds, so without a pause the later update might carry the same
    // one.
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    const auto rename = [&](std::int64_t which) {
        return database_->Write(
            [&](Connection& c) { return c.Execute("update note set name=? where id=?", "a", which); });
    };
    EXPECT_EQ(rename(id), 1) << "the row matched, though it already had that name";
    EXPECT_EQ(rename(id + 1), 0);
    // Unlike the plain Execute above, Update also sets update_at.
    database_->Write([&](Connection& c) { c.Update<Note>("size=? where id=?", 5, id); });
    const auto after = database_->Read([&](Connection& c) { return *c.Find<Note>("where id=?", id); });
    EXPECT_EQ(after.createAt, before.createAt);
    EXPECT_GT(after.updateAt, before.updateAt);
    // A time that was never set comes back as the default one.
    EXPECT_EQ(after.endAt, base::Time{});
    EXPECT_EQ(database_->Write([&](Connection& c) { return c.Delete<Note>("where id=?", id); }), 1);
    // The deleted row had the highest id, which SQLite hands out again unless the table is told
    // not to.
    EXPECT_GT(Add(Named("b")), id) << "a deleted row's number must not come back";
}

TEST_P(DatabaseTest, AFailingJobLeavesNothing) {
    Add(Named("taken"));
    // The first insert succeeds and the second throws out of the job, so the first has to be
    // undone with it.
    EXPECT_THROW(database_->Write([](Connection& connection) {
        Note first = Named("first");
        connection.Insert(first);
        Note taken = Named("taken");
        connection.Insert(taken);
    }),
                 DuplicateKey);
    EXPECT_EQ(Names(), std::vector<std::string>{"taken"});

    // One that handles the failure itself keeps the rest.
    database_->Write([](Connection& connection) {
        Note first = Named("first");
        connection.Insert(first);
        Note taken = Named("taken");
        // The exception ends inside the job, so only the refused insert is lost and the
        // transaction commits.
        EXPECT_THROW(connection.Insert(taken), DuplicateKey);
    });
    EXPECT_EQ(Names(), (std::vector<std::string>{"taken", "first"}));
}

TEST_P(DatabaseTest, FailuresReadTheSameAndHoldNoValues) {
    Add(Named("s3cret"));
    try {
        Add(Named("s3cret"));
        FAIL() << "a second row of that name";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "duplicate key");
        // The cause may end up in a log, so it names the column or index but not the value.
        EXPECT_EQ(error.Cause().find("s3cret"), std::string::npos) << error.Cause();
        EXPECT_NE(error.Cause().find("name"), std::string::npos) << error.Cause();
    }
    try {
        database_->Read(
            [](Connection& connection) { return connection.List<std::string>("select missing from nowhere"); });
        FAIL() << "no such table";
    } catch (const base::Error& error) {
        EXPECT_EQ(error.what(), kRefused);
        EXPECT_NE(error.Cause().find("nowhere"), std::string::npos) << error.Cause();
    }
    // Only MySQL is expected to enforce the length given in the Layout.
    if (GetParam() != TestDatabase::Kind::Mysql) return;
    try {
        // One character more than the column takes.
        Add(Named(std::string(101, 'x')));
        FAIL() << "the column holds 100 characters";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), R"("name" is too long: at most 100 characters)");
    }
}

// MariaDB's usual limit for all values of a statement together is 16 MB.
TEST_P(DatabaseTest, EachLongTextTravelsByItself) {
    // 12 MB and 15 MB: each fits the limit alone, but the 27 MB of the query below would not if
    // they were sent together.
    const std::string name(12 << 20, 'x');
    const std::string text(15 << 20, 'y');
    const auto pair = [&](Connection& connection) {
        return connection.Value<std::int64_t>("select count(*) from note where text=? and text<>?", text, name);
    };
    Note note = Named("a");
    note.text = text;
    Add(note);
    EXPECT_EQ(database_->Read(pair), 1);
    EXPECT_EQ(database_->Read([](Connection& connection) { return connection.Find<Note>("where name='a'")->text; }),
              text);
}

TEST_P(DatabaseTest, JobsMayNestWhereItIsSound) {
    Add(Named("a"));
    database_->Read([&](Connection& outer) {
        const auto rows = outer.Run("select id from note", {});
        // The body runs once: the row "b" that it adds is not in the snapshot that `rows` reads.
        // If it were, a second round would fail on the duplicate name.
        while (rows->Next()) {
            EXPECT_EQ(
                database_->Read([&](Connection& inner) { return inner.List<std::int64_t>("select id from note"); })
                    .size(),
                1u);
            // A write inside a read is allowed and commits by itself; only the surrounding
            // snapshot doesn't show it.
            Add(Named("b"));
            EXPECT_EQ(Names().size(), 1u) << "one snapshot from the first read to the last";
        }
    });
    EXPECT_EQ(Names().size(), 2u);

    EXPECT_THROW(database_->Write([&](Connection& connection) {
        Note note = Named("c");
        connection.Insert(note);
        EXPECT_EQ(Names().size(), 3u) << "a read in a write job sees its changes";
        // This write inside a write throws, and as the job doesn't catch it, "c" is undone too:
        // two rows remain.
        Add(Named("d"));
    }),
                 std::logic_error);
    EXPECT_EQ(Names().size(), 2u);
    EXPECT_THROW(database_->Read([](Connection& connection) { connection.Execute("delete from note"); }),
                 std::logic_error);
}

TEST_P(DatabaseTest, ManyWritersSomeOfWhichFail) {
    constexpr int kThreads = 16;
    const int jobs = 60 * base::TortureFactor();
    std::atomic<int> over = 0;
    // One set for each thread, so that they need no lock.
    std::vector<std::set<std::string>> kept(kThreads);
    std::vector<std::promise<void>> later(kThreads);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, thread] {
            // Seeded with the thread's number, so that each run draws the same failures and kinds
            // of write.
            std::mt19937 random(thread);
            for (int job = 0; job < jobs; ++job) {
                const std::string name = fmt::format("{}-{}", thread, job);
                const bool fails = random() % 3 == 0;
                // Captures by value, because a later write may run after this round of the loop
                // has ended.
                const auto work = [name, fails](Connection& connection) {
                    Note note = Named(name);
                    connection.Insert(note);
                    Note twin = Named(name + "'");
                    // Appended rows may be sent late and together with others, yet they must share
                    // the fate of their own job.
                    connection.Append(twin);
                    // Thrown after both rows were handed over, so there is something to undo.
                    if (fails) throw std::runtime_error(name);
                };
                if (!fails) kept[thread].insert({name, name + "'"});
                // 0 waits for its write, 1 is a later write by itself, and 2 is one that may share
                // a transaction with others.
                if (const auto kind = random() % 3; kind > 0) {
                    const auto done = [&, fails](std::exception_ptr failure) {
                        // A job that shared a transaction with a failing one must still succeed,
                        // and the failing one must hear of it.
                        EXPECT_EQ(failure != nullptr, fails);
                        ++over;
                    };
                    database_->WriteLater(work, done, kind == 1 ? Isolation::Serializable : Isolation::Shared);
                } else {
                    try {
                        database_->Write(work);
                        EXPECT_FALSE(fails);
                    } catch (const std::runtime_error& error) {
                        EXPECT_EQ(error.what(), name) << "the failure of somebody else's job";
                    }
                    ++over;
                }
            }
        });
    // The threads have to end first, since the next step destroys the database that they use.
    for (auto& thread : threads) thread.join();
    database_.reset();
    EXPECT_EQ(over, kThreads * jobs) << "closing waits for the jobs that nobody waits for";

    // Opened again, so that the names come from what was really stored.
    database_ = home_->Open();
    std::set<std::string> expected;
    // Names start with the thread's number, so no two sets overlap and merge moves them all.
    for (auto& names : kept) expected.merge(names);
    const auto names = Names();
    EXPECT_EQ(std::set<std::string>(names.begin(), names.end()), expected);
    // The set above would hide a row that was written twice.
    EXPECT_EQ(names.size(), expected.size());
}

// Transfers that read before they write: a lost update or a half-seen transfer changes the sum.
TEST_P(DatabaseTest, TransactionsAreWhole) {
    constexpr int kAccounts = 5;
    for (int at = 0; at < kAccounts; ++at)
        database_->Write([&](Connection& connection) {
            // The id stays 0, so the database gives one. The code below counts on 1 to 5.
            Account account{.balance = 100};
            connection.Insert(account);
        });
    std::atomic<bool> stop = false;
    std::atomic<int> reads = 0;
    std::vector<std::thread> threads;
    for (int reader = 0; reader < 3; ++reader)
        threads.emplace_back([&] {
            for (; !stop; ++reads)
                database_->Read([&](Connection& connection) {
                    std::int64_t sum = 0;
                    // Five statements, but one snapshot: a transfer that commits between them must
                    // not show, or the sum would not be 500.
                    for (int id = 1; id <= kAccounts; ++id) sum += connection.Find<Account>("where id=?", id)->balance;
                    EXPECT_EQ(sum, 100 * kAccounts);
                });
        });
    std::vector<std::thread> writers;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([&, writer] {
            std::mt19937 random(writer);
            for (int round = 0; round < 100; ++round) {
                // Drawn outside the job, so that a job that runs again after a deadlock makes the
                // same transfer.
                const int from = random() % kAccounts + 1;
                const int to = random() % kAccounts + 1;
                const int amount = random() % 10;
                database_->Write([&](Connection& connection) {
                    const auto move = [&](int id, int change) {
                        // Read anew for each step. When both accounts are the same, 100 goes to 93
                        // and back to 100 for an amount of 7, because the second step sees the
                        // first.
                        const auto balance = connection.Find<Account>("where id=?", id)->balance;
                        connection.Update<Account>("balance=? where id=?", balance + change, id);
                    };
                    move(from, -amount);
                    move(to, amount);
                });
            }
        });
    for (auto& writer : writers) writer.join();
    // Only now, so that the readers were at work for as long as the writers.
    stop = true;
    for (auto& thread : threads) thread.join();
    // Without a single read the checks of the sum would have proved nothing.
    EXPECT_GT(reads, 0);
    EXPECT_EQ(database_->Read([](Connection& c) { return c.Value<std::int64_t>("select sum(balance) from account"); }),
              100 * kAccounts);
}

TEST(SqliteWriter, OthersPassLargeJobsThatWait) {
    const TestDatabase home;
    const auto database = home.Open();
    std::promise<void> queued;
    std::string order;  // the writer runs one job after the other
    std::vector<std::future<void>> ends;
    const auto add = [&](char name, Isolation isolation) {
        // Shared, because a std::function must be copyable and a promise is not.
        auto end = std::make_shared<std::promise<void>>();
        ends.push_back(end->get_future());
        database->WriteLater([&order, name](Connection&) { order += name; },
                             [end](const std::exception_ptr&) { end->set_value(); }, isolation);
    };
    std::promise<void> begun;
    database->WriteLater(
        [&, has_begun = false](Connection&) mutable {
            if (!std::exchange(has_begun, true)) begun.set_value();
            // Holds up the only writer until all the other jobs are in the queue.
            queued.get_future().wait();
        },
        [](const std::exception_ptr&) {}, Isolation::Large);
    // Otherwise the jobs below might be queued before the writer is busy, and some of them could
    // run first.
    begun.get_future().wait();
    // The large ones are queued first, so plain order of arrival would give "ABCxy".
    for (const char name : {'A', 'B', 'C'}) add(name, Isolation::Large);
    for (const char name : {'x', 'y'}) add(name, Isolation::ReadCommitted);
    queued.set_value();
    // Also makes it sound to read `order` here, which the writer's thread has filled.
    for (const auto& end : ends) end.wait();
    // The small jobs pass the large ones, while each kind keeps its own order.
    EXPECT_EQ(order, "xyABC");
}

INSTANTIATE_TEST_SUITE_P(Sqlite, DatabaseTest, testing::Values(TestDatabase::Kind::Sqlite));
// Without a server these are skipped in SetUp, not failed.
INSTANTIATE_TEST_SUITE_P(Mysql, DatabaseTest, testing::Values(TestDatabase::Kind::Mysql));

}  // namespace
}  // namespace storage
