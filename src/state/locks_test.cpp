#include "state/locks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "base/workers.h"

namespace state {
namespace {

TEST(Locks, ANameHasOneHolderUntilItsLastCopyDies) {
    const auto locks = MemoryLocks();
    LockHandle first = locks->TryLock("x");
    ASSERT_TRUE(first);
    EXPECT_FALSE(locks->TryLock("x"));
    EXPECT_FALSE(locks->TryLock("x")) << "a try that failed has given nothing back";
    EXPECT_TRUE(locks->TryLock("y"));
    LockHandle copy = first;
    first.reset();
    EXPECT_FALSE(locks->TryLock("x"));
    copy.reset();
    EXPECT_TRUE(locks->TryLock("x"));
}

TEST(Locks, WaitersComeInTheirOrderAndThoseWhoGaveUpAreLeftOut) {
    const auto locks = MemoryLocks();
    LockHandle held = locks->TryLock("x");
    std::stop_source given_up;
    std::string order;
    const auto wait = [&](char who, std::stop_token stop) {
        locks->Lock("x", std::move(stop), [&, who](LockHandle mine) {
            order += who;
            held = std::move(mine);
        });
    };
    wait('a', {});
    for (int many = 0; many < 200'000; ++many) wait('-', given_up.get_token());
    wait('b', {});
    given_up.request_stop();

    for (const std::string_view expected : {"", "a", "ab"}) {
        EXPECT_EQ(order, expected);
        EXPECT_FALSE(locks->TryLock("x"));
        held.reset();
    }
    EXPECT_TRUE(locks->TryLock("x"));
}

TEST(Locks, NobodyWorksBesideAnother) {
    constexpr int kThreads = 4, kEach = 500;
    const auto locks = MemoryLocks();
    std::atomic<int> inside = 0, met = 0;
    std::latch done(kThreads * kEach);
    base::Workers workers("locks", 4);
    const auto work = [&](LockHandle held) {
        workers.Post([&, held] {
            met += inside++;
            std::this_thread::yield();
            --inside;
            done.count_down();
        });
    };
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < kEach; ++round) {
                if (LockHandle held = locks->TryLock("x")) work(std::move(held));
                else locks->Lock("x", {}, work);
            }
        });
    done.wait();
    EXPECT_EQ(met, 0);
}

}  // namespace
}  // namespace state
