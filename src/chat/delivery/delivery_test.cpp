/*
 * Runs a real Delivery over a test database, with letters as the waiting rows and the function
 * `receive_` as the platform. A test sets `receive_`, writes letters, starts Run on `thread_` and
 * then polls Left(), the rows still waiting, and Sent(), what the platform took. Outages of the
 * database and a lost lease are set through atomics, since the threads of Delivery read them
 * meanwhile. Stopping `thread_` and calling Run again plays a process that loses its turn and gets
 * it back, with the same Delivery and so the same memory.
 */
#include "chat/delivery/delivery.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "storage/test_database.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Delivery names project, place, repeatAt and createAt itself, in its code and as columns in its
// queries, so a row type needs them besides its id. The receiver is the one it learns from Kind.
struct Letter {
    std::int64_t id = 0;
    std::string project;
    std::int64_t receiver = 0;
    std::string text;
    std::int64_t place = 0;
    base::Time repeatAt;
    base::Time createAt;

    static storage::Layout Table() { return {.table = "letter"}; }
};
BOOST_DESCRIBE_STRUCT(Letter, (), (id, project, receiver, text, place, repeatAt, createAt))

// Can be out of reach for writes.
class Store final : public storage::Database {
public:
    explicit Store(std::unique_ptr<storage::Database> database) : database_(std::move(database)) {}
    void Prepare(const std::vector<storage::Table>& tables) override { database_->Prepare(tables); }

    std::atomic<int> outages = 0;  // so many of the next writes fail

protected:
    void RunRead(const Job& job) override { database_->Read(job); }
    void RunWrite(const Job& job, storage::Isolation isolation) override {
        // The value before the decrement decides: with 2 outages two writes throw and the third
        // goes through. The first test keeps the counter from sinking below zero with every later
        // write.
        if (outages > 0 && outages-- > 0) throw storage::Unavailable("away");
        database_->Write(job, isolation);
    }
    void RunWriteLater(Job work, Done done, storage::Isolation isolation) override {
        database_->WriteLater(std::move(work), std::move(done), isolation);
    }

private:
    std::unique_ptr<storage::Database> database_;
};

class Member final : public state::Membership {
public:
    state::Member Self() const override { return {}; }
    std::int64_t Id() const override { return 1; }
    std::vector<state::Member> Living() override { return {}; }
    bool IsAlone() const override { return false; }
    // At its end Run waits a fifth of this, 400ms, for requests under way before it cancels them.
    std::chrono::milliseconds Lease() const override { return 2s; }
    bool HasFreshLease() const override { return is_fresh; }

    std::atomic<bool> is_fresh = true;
};

class DeliveryTest : public testing::Test {
protected:
    DeliveryTest() {
        store_->Prepare({storage::TableOf<Letter>()});
        store_->outages = 0;
    }

    void Write(std::int64_t receiver, const std::string& text, std::chrono::milliseconds age = 0ms,
               std::int64_t place = 0) {
        store_->Write([&](storage::Connection& connection) {
            Letter letter{.project = "p", .receiver = receiver, .text = text, .place = place};
            connection.Insert(letter);
            // The age is set in the row itself, so that a letter of 61min is past the maxAge of 1h
            // without any waiting. The id is known once the letter is inserted.
            connection.Update<Letter>("create_at=? where id=?", base::Now() - age, letter.id);
        });
    }
    // The texts that still wait.
    std::vector<std::string> Left() {
        return store_->Read([](storage::Connection& connection) {
            // By id, so in the order of writing, whatever Delivery has done to `place` in between.
            return connection.List<std::string>("select text from letter order by id");
        });
    }
    std::vector<std::string> Sent() {
        const std::lock_guard lock(mutex_);
        return sent_;
    }
    // Until the test ends.
    void Run() {
        // Assigning to a jthread first stops and joins the thread it held, so two Runs never
        // overlap here.
        thread_ = std::jthread([this](const std::stop_token& stop) { delivery_.Run(stop); });
    }
    static bool Eventually(const std::function<bool()>& condition) {
        for (const auto end = base::SteadyNow() + 10s; base::SteadyNow() < end; std::this_thread::sleep_for(5ms))
            if (condition()) return true;
        return false;
    }

    using Texts = std::vector<std::string>;

    storage::TestDatabase home_;
    // Owned by `databases_`, which takes the pointer in the next line. It is kept here to cause
    // outages later.
    Store* const store_ = new Store(home_.Open());
    storage::Databases databases_{std::unique_ptr<storage::Database>(store_)};
    Member member_;
    std::mutex mutex_;
    Texts sent_;
    // Plays the platform. What it doesn't throw at has arrived.
    std::function<void(const std::string& text, const std::stop_token& stop)> receive_ = [](const auto&, const auto&) {
    };
    Delivery<Letter> delivery_{databases_,
                               member_,
                               {.name = "letter",
                                .receiver = &Letter::receiver,
                                .column = "receiver",
                                .maxAge = 1h,
                                .backoff = {1ms, 10ms},
                                .platform = [](const Letter&) { return std::string("post"); },
                                .prepare = [this](const Letter& letter) -> Delivery<Letter>::Sending {
                                    // An empty Sending makes Delivery delete the row without a
                                    // call to the platform.
                                    if (letter.text == "unwanted") return {};
                                    return [this, text = letter.text](const std::stop_token& stop) {
                                        receive_(text, stop);
                                        // Locked after `receive_` has returned: a platform that
                                        // hangs for one receiver must block neither the other
                                        // lines nor Sent().
                                        const std::lock_guard lock(mutex_);
                                        sent_.push_back(text);
                                    };
                                }}};
    // Declared last and so destroyed first: Run has ended before the delivery and all that it uses
    // go away.
    std::jthread thread_;
};

TEST_F(DeliveryTest, WhatCantBeTakenHoldsUpNothingElse) {
    std::atomic<bool> is_busy = true;
    receive_ = [&](const std::string& text, const std::stop_token&) {
        if (text == "silent") is_busy.wait(true);
        if (text == "busy" && is_busy) throw Refusal(500, "busy");
    };
    Write(1, "silent");
    Write(2, "busy");
    Write(2, "next");
    Write(3, "other");
    Run();
    EXPECT_TRUE(Eventually([&] { return Left() == Texts{"silent", "busy"}; }));
    is_busy = false;
    is_busy.notify_all();
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    Texts sent = Sent();
    // The lines run side by side, so the order between them is open.
    std::ranges::sort(sent);
    EXPECT_EQ(sent, (Texts{"busy", "next", "other", "silent"}));
}

// A refusal for pace leaves the place as it is. "first of another" has place 0 and stays ahead of
// the two at place 1, though it was written last and is refused twice. Had it been moved to place
// 10, the others would have overtaken it.
TEST_F(DeliveryTest, APlatformThatWantsASlowerPaceGetsWhatMattersFirstAndSoon) {
    std::atomic<int> refusals = 2;
    receive_ = [&](const std::string&, const std::stop_token&) {
        if (refusals > 0 && refusals-- > 0) throw Refusal(429, "too many", "429", true);
    };
    Write(1, "again", 50min, 1);
    Write(1, "and again", 49min, 1);
    Write(1, "first of another", 1min);
    Run();
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    EXPECT_EQ(Sent(), (Texts{"first of another", "again", "and again"}));
}

// Three ways to end unsent: a final refusal, an empty Sending and an age above maxAge. Each row is
// deleted like one that was sent.
TEST_F(DeliveryTest, NothingStaysThatNobodyWillGet) {
    receive_ = [](const std::string& text, const std::stop_token&) {
        if (text == "refused") throw Refusal(400, "no such chat", "400");
    };
    for (const char* text : {"refused", "unwanted", "fine"}) Write(1, text);
    Write(1, "old", 61min);
    Run();
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    EXPECT_EQ(Sent(), Texts{"fine"});
}

TEST_F(DeliveryTest, AProcessThatWakesFromAFreezeSendsNothingMore) {
    receive_ = [this](const std::string& text, const std::stop_token&) {
        if (text == "first") member_.is_fresh = false;
    };
    Write(1, "first");
    Write(1, "second");
    Run();
    EXPECT_TRUE(Eventually([&] { return Left() == Texts{"second"}; }));
    // Longer than the interval of 1s, so Delivery has looked at "second" again and held it back
    // for want of a fresh lease.
    std::this_thread::sleep_for(1200ms);
    EXPECT_EQ(Sent(), Texts{"first"});
    member_.is_fresh = true;
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
}

TEST_F(DeliveryTest, AnEndWaitsForAnswersThatComeSoon) {
    std::atomic<int> begun = 0;
    receive_ = [&](const std::string& text, const std::stop_token& stop) {
        ++begun;
        base::Sleep(text == "quick" ? 200ms : 1h, stop);
        // Plays a request that is broken off. Delivery keeps the row, because its own cancelling
        // was the cause.
        if (stop.stop_requested()) base::ThrowInternal("cancelled");
    };
    Write(1, "quick");
    Write(1, "after it");
    Write(2, "silent");
    Run();
    EXPECT_TRUE(Eventually([&] { return begun == 2; }));
    // Stops and joins. "quick" ends within the 400ms that Run grants, "silent" is cancelled after
    // them, and "after it" isn't begun once a stop is requested.
    thread_ = {};
    EXPECT_EQ(Left(), (Texts{"after it", "silent"}));
    EXPECT_EQ(begun, 2);
}

TEST_F(DeliveryTest, WhatIsUnconfirmedGoesOutOnceMoreAfterAMinute) {
    std::atomic<int> arrived = 0;
    receive_ = [&](const std::string& text, const std::stop_token&) {
        if (text != "next")
            throw Unconfirmed(base::Error(base::codes::kInternal, fmt::format("cut off {}", ++arrived)));
    };
    // Brings the repeat nearer instead of waiting for it. After 50s of the minute it isn't due
    // yet, after 10s more it is.
    const auto pass = [&](std::chrono::milliseconds time) {
        store_->Write([&](storage::Connection& connection) {
            const auto letter = connection.Find<Letter>("where repeat_at is not null");
            ASSERT_TRUE(letter);
            connection.Update<Letter>("repeat_at=? where id=?", letter->repeatAt - time, letter->id);
        });
    };
    Write(1, "once more");
    Write(1, "next");
    Run();
    EXPECT_TRUE(Eventually([&] { return Left() == Texts{"once more"}; }));
    thread_ = {};
    pass(50s);
    Run();
    std::this_thread::sleep_for(1200ms);
    EXPECT_EQ(arrived, 1);
    pass(10s);
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    // The second try is cut off as well, yet the row goes: with `repeatAt` set, Delivery sends
    // through SendAgain and doesn't put it off another time.
    EXPECT_EQ(arrived, 2);
}

TEST_F(DeliveryTest, AnOutageOfTheDatabaseRepeatsNothing) {
    // The outage begins while the letter is under way, so it hits the deletion of the row.
    // Delivery repeats that write each second, and the third try succeeds.
    receive_ = [this](const std::string&, const std::stop_token&) { store_->outages = 2; };
    Write(1, "once");
    Run();
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    EXPECT_EQ(Sent(), Texts{"once"});

    receive_ = [this](const std::string&, const std::stop_token&) { store_->outages = 1'000'000; };
    Write(1, "and again");
    EXPECT_TRUE(Eventually([&] { return Sent().size() == 2; }));
    thread_ = {};  // it loses its turn in the outage
    store_->outages = 0;
    // The delivery still remembers that this letter has left, so the new Run deletes the row
    // without sending it.
    Run();
    EXPECT_TRUE(Eventually([&] { return Left().empty(); }));
    EXPECT_EQ(Sent(), (Texts{"once", "and again"}));
}

}  // namespace
}  // namespace chat
