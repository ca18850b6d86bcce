#include "state/queues.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/error.h"
#include "state/counters.h"

namespace {

TEST(Queues, KeepOrderAndEnginesApart) {
    const auto queues = state::MemoryQueues();
    queues->RPush("1", "execution#queue", "fast");
    queues->RPush("2", "execution#queue", "fast");
    queues->RPush("3", "execution#queue", "standard");
    EXPECT_EQ(queues->Pop("fast/execution#queue"), "1");
    EXPECT_EQ(queues->WaitAndPop("fast/execution#queue", {}), "2");
    EXPECT_EQ(queues->Pop("fast/execution#queue"), std::nullopt);
    EXPECT_EQ(queues->Pop("standard/execution#queue"), "3");
    try {
        queues->RPush("4", "execution#queue", "default");
        FAIL();
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "invalid engine");
    }
}

// Half of the takers are stopped in the middle of it: the others still get everything, each element once.
TEST(Queues, EveryElementGoesToOneTaker) {
    constexpr int kElements = 8000;
    const auto queues = state::MemoryQueues();
    const auto counters = state::MemoryCounters();
    std::vector<std::atomic<int>> taken(kElements);
    const auto take = [&](const std::stop_token& stop) {
        while (const auto value = queues->WaitAndPop("q", stop)) {
            ++taken[std::stoul(*value)];
            counters->Incr("taken");
        }
    };
    std::vector<std::jthread> stopped_early;
    std::vector<std::jthread> takers;
    for (int i = 0; i < 2; ++i) {
        stopped_early.emplace_back(take);
        takers.emplace_back(take);
    }
    for (int i = 0; i < kElements; ++i) {
        queues->Push("q", std::to_string(i));
        if (i == kElements / 2)
            for (auto& taker : stopped_early) taker.request_stop();
    }
    while (counters->Get("taken") < kElements) std::this_thread::yield();
    takers.clear();
    for (const auto& count : taken) ASSERT_EQ(count, 1);
}

TEST(Queues, AStoppedTakerLeavesTheRest) {
    const auto queues = state::MemoryQueues();
    queues->Push("q", "left");
    std::stop_source stop;
    stop.request_stop();
    EXPECT_EQ(queues->WaitAndPop("q", stop.get_token()), std::nullopt);
    EXPECT_EQ(queues->Pop("q"), "left");
}

TEST(Counters, AbsentIsZero) {
    const auto counters = state::MemoryCounters();
    EXPECT_EQ(counters->Get("a"), 0);
    EXPECT_EQ(counters->Decr("a"), -1);
    counters->Set("a", 41);
    EXPECT_EQ(counters->Incr("a"), 42);
    counters->Remove("a");
    EXPECT_EQ(counters->Incr("a"), 1);
}

}  // namespace
