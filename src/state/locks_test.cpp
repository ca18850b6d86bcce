/*
 * Checks the locks and the duties built on them. The first tests let two members contend for the
 * same names; the later ones start several processes on a database and break their links to it, to
 * see who holds a lock during and after an outage. Where polling is expected to fail, it shows
 * that nothing happened within that time.
 */
#include "state/locks.h"

#include <latch>

#include "base/test_torture.h"
#include "base/workers.h"
#include "state/duty.h"
#include "state/membership.h"
#include "state/test_processes.h"

namespace state {
namespace {

using LocksTest = BothFormsTest;
TEST_BOTH_FORMS(LocksTest);

TEST_P(LocksTest, ANameHasOneHolderUntilItsLastHandleIsDestroyed) {
    Locks& locks = *one_->locks;
    // Beside a plain name, a byte that isn't valid UTF-8 and a name of 201 characters, two of them
    // outside ASCII, must work too.
    for (const std::string& name : {std::string("x"), std::string("\xff"), std::string(199, 'x') + "äö"}) {
        EXPECT_EQ(other_->locks->HolderOf(name), std::nullopt);
        LockHandle first = locks.TryLock(name);
        ASSERT_TRUE(first);
        EXPECT_FALSE(other_->locks->TryLock(name));
        EXPECT_FALSE(locks.TryLock(name)) << "a try that failed has given nothing back";
        EXPECT_TRUE(other_->locks->TryLock(name + " "));
        EXPECT_EQ(other_->locks->HolderOf(name), one_->membership->Id());
        LockHandle copy = first;
        first.reset();
        EXPECT_FALSE(locks.TryLock(name));
        copy.reset();
        EXPECT_TRUE(locks.TryLock(name));
        // The other side may learn of the release a little later, hence the polling.
        EXPECT_TRUE(Eventually([&] { return other_->locks->TryLock(name); }));
    }
}

TEST_P(LocksTest, WaitersComeInTheirOrderAndThoseWhoGaveUpAreLeftOut) {
    LockHandle held = other_->locks->TryLock("x");
    std::stop_source given_up;
    std::mutex mutex;
    std::string order;
    const auto wait = [&](char who, std::stop_token stop) {
        one_->locks->Lock("x", std::move(stop), [&, who](LockHandle mine) {
            const std::lock_guard lock(mutex);
            order += who;
            held = std::move(mine);
        });
    };
    wait('a', {});
    // These share one stop source and stand between a and b, so b gets its turn only when all of
    // them are passed over.
    for (int many = 0; many < 200'000; ++many) wait('-', given_up.get_token());
    wait('b', {});
    given_up.request_stop();

    // Each round takes the current handle and releases it at its end, when `taken` is destroyed.
    // First comes the handle from TryLock, with nobody in `order`, then a's and then b's.
    for (const std::string_view expected : {"", "a", "ab"}) {
        LockHandle taken;
        ASSERT_TRUE(Eventually([&] {
            const std::lock_guard lock(mutex);
            // Taken out under the mutex but released outside it: a release may run the next
            // callback in this thread, and that locks the mutex.
            return bool(taken = std::move(held));
        }));
        EXPECT_FALSE(one_->locks->TryLock("x"));
        EXPECT_EQ(order, expected);
    }
    EXPECT_TRUE(one_->locks->TryLock("x"));
}

TEST_P(LocksTest, HoldersNeverOverlap) {
    constexpr int kThreads = 4, kEach = 200;
    std::atomic<int> inside = 0, met = 0;
    std::latch done(kThreads * kEach);
    base::Workers workers("locks", 4);
    const auto work = [&](LockHandle held) {
        // The posted job has its own copy of the handle, which keeps the lock held while it runs.
        workers.Post([&, held] {
            // Adds the number of holders already inside, which is 0 as long as none overlap.
            met += inside++;
            std::this_thread::sleep_for(100us);
            --inside;
            done.count_down();
        });
    };
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, &locks = *(thread % 2 ? one_ : other_)->locks] {
            for (int round = 0; round < kEach; ++round) {
                // Either way each round leads to one job, so the latch gets its 4 times 200
                // counts.
                if (LockHandle held = locks.TryLock("x")) work(std::move(held));
                else locks.Lock("x", {}, work);
            }
        });
    done.wait();
    EXPECT_EQ(met, 0);
}

TEST_P(LocksTest, AWaitThatIsGivenUpLeavesNothingBehind) {
    LockHandle held = one_->locks->WaitForLock("x");
    std::jthread waiter([&](std::stop_token stop) { EXPECT_FALSE(other_->locks->WaitForLock("x", stop)); });
    std::this_thread::sleep_for(200ms);
    // Assigning an empty jthread requests the stop and joins, so the wait has ended before the
    // lock is released.
    waiter = {};
    held.reset();
    EXPECT_TRUE(Eventually([&] { return one_->locks->TryLock("x"); }));
}

// Counts the jobs that hold a duty until they are stopped.
struct OnDuty {
    void operator()(const std::stop_token& stop) const {
        ++count;
        while (!stop.stop_requested()) std::this_thread::sleep_for(1ms);
        --count;
    }
    std::atomic<int>& count;
};

TEST_P(LocksTest, ADutyRunsOnceAndPassesOn) {
    std::atomic<int> first = 0, second = 0, failures = 0;
    std::optional<Duty> duty(std::in_place, *one_->locks, "duty", OnDuty{first});
    ASSERT_TRUE(Eventually([&] { return first == 1; }));
    const Duty heir(*other_->locks, "duty", [&](const std::stop_token& stop) {
        if (failures++ == 0) throw std::runtime_error("the first try fails");
        OnDuty{second}(stop);
    });
    // Longer than the one-second retry, so the heir has tried again and been refused.
    EXPECT_FALSE(Eventually([&] { return failures > 0; }, 1300ms));
    duty.reset();
    // The reset has joined the duty's thread, so the job has already returned.
    EXPECT_EQ(first, 0);
    EXPECT_TRUE(Eventually([&] { return second == 1; }));
}

using DatabaseLocksTest = ClusterTest;

TEST_F(DatabaseLocksTest, TheLockPassesBetweenProcessesQuickly) {
    constexpr int kEach = 30;
    Locks* const processes[] = {Start().state.locks.get(), Start().state.locks.get(), Start().state.locks.get()};
    LockHandle held = processes[0]->TryLock("x");
    std::vector<int> turns;
    std::latch done(3 * kEach);
    for (int process = 0; process < 3; ++process)
        for (int turn = 0; turn < kEach; ++turn)
            processes[process]->Lock("x", {}, [&, process](LockHandle) {
                // Needs no mutex, since the lock itself lets in one callback at a time.
                turns.push_back(process);
                done.count_down();
            });
    ASSERT_TRUE(Eventually([&] { return Rows<DatabaseLock>().at(0).waiting.find(',') != std::string::npos; }));
    const auto time = TimeOf([&] {
        held.reset();
        done.wait();
    });
    EXPECT_LT(time / turns.size(), 40ms * base::kSlowdown) << "a hand-over must not wait for the next poll";
    // The three processes take turns in a fixed cycle: each turn goes to the same process as three
    // turns before.
    for (std::size_t turn = 3; turn < turns.size(); ++turn) ASSERT_EQ(turns[turn], turns[turn - 3]) << turn;
    EXPECT_TRUE(Eventually([&] { return Rows<DatabaseLock>().empty(); }));
}

TEST_F(DatabaseLocksTest, AReleaseOutlastsAnOutage) {
    TestProcess& holder = Start({}, false);
    TestProcess& waiter = Start({}, false);
    LockHandle held = holder.state.locks->TryLock("x");
    std::atomic<bool> has_turn = false;
    waiter.state.locks->Lock("x", {}, [&](LockHandle) { has_turn = true; });
    holder.mysql.Set(Link::Down);
    EXPECT_FALSE(holder.state.locks->TryLock("y"));
    // Released while the link is down. The waiter gets its turn only once the link is back,
    // without another call by the holder.
    held.reset();
    EXPECT_FALSE(Eventually([&] { return has_turn.load(); }, 500ms));
    holder.mysql.Set(Link::Up);
    EXPECT_TRUE(Eventually([&] { return has_turn.load(); }, 3s));
}

TEST_F(DatabaseLocksTest, AHolderThatStopsRenewingIsStoppedBeforeAnotherBegins) {
    TestProcess& cut_off = Start({.lease = 2s});
    TestProcess& other = Start({.lease = 2s});
    std::atomic<int> on_duty = 0;
    const Duty duty(*cut_off.state.locks, "duty", OnDuty{on_duty});
    const LockHandle held = cut_off.state.locks->TryLock("x");
    // 2.5 seconds outlast the lease of 2, so the handle is still good only if the lease was
    // renewed.
    EXPECT_FALSE(Eventually([&] { return held->StopToken().stop_requested(); }, 2500ms));
    EXPECT_EQ(on_duty, 1);

    cut_off.mysql.Set(Link::Silent);
    // The old handle is still in scope, so the lock changes hands without a release.
    const LockHandle taken = other.state.locks->WaitForLock("x");
    EXPECT_TRUE(held->StopToken().stop_requested());
    EXPECT_EQ(on_duty, 0);

    cut_off.mysql.Set(Link::Down);
    cut_off.mysql.Set(Link::Up);
    EXPECT_TRUE(Eventually([&] { return on_duty == 1; })) << "it has joined anew";
    // The old handle counts for nothing after the return: "x" belongs to the process that took it.
    EXPECT_EQ(cut_off.state.locks->HolderOf("x"), other.state.membership->Id());
}

}  // namespace
}  // namespace state
