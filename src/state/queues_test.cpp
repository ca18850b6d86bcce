/*
 * Checks that queues keep their order, keep engines apart, and neither lose nor repeat elements
 * when consumers stop. Some tests push through one_ and take through other_, or the reverse, so
 * elements have to pass between the two.
 */
#include "state/queues.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/error.h"
#include "state/test_processes.h"

namespace state {
namespace {

using QueuesTest = BothFormsTest;
TEST_BOTH_FORMS(QueuesTest);

TEST_P(QueuesTest, KeepOrderAndEnginesApart) {
    const auto& queues = one_->queues;
    const std::string fast = Queues::FullName("execution#queue", "fast");
    const std::string standard = Queues::FullName("execution#queue", "standard");
    queues->Push(fast, "1");
    queues->Push(fast, "2");
    queues->Push(standard, "3");
    // Pushed last but taken first: if the engines shared a queue, this would be "1".
    EXPECT_EQ(other_->queues->WaitAndPop(standard, {}), "3");
    EXPECT_EQ(queues->WaitAndPop(fast, {}), "1");
    EXPECT_EQ(queues->WaitAndPop(fast, {}), "2");
    try {
        Queues::FullName("execution#queue", "default");
        // Reached only if the wrong engine was accepted.
        FAIL();
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "invalid engine");
    }
}

// Half of the takers are stopped in the middle of it: the others still get everything, each element once.
TEST_P(QueuesTest, EveryElementGoesToOneTaker) {
    constexpr int kElements = 8000;
    const auto& queues = one_->queues;
    std::atomic<int> total = 0;
    std::vector<std::atomic<int>> taken(kElements);
    const auto take = [&](const std::stop_token& stop) {
        while (const auto value = queues->WaitAndPop("q", stop)) {
            // The element's text is its index. Its count goes up before the total, so once the
            // total is reached the counts are complete.
            ++taken[std::stoul(*value)];
            ++total;
        }
    };
    // Declared after the counters, so the threads are joined before what they refer to is
    // destroyed.
    std::vector<std::jthread> stopped_early;
    std::vector<std::jthread> takers;
    for (int i = 0; i < 2; ++i) {
        stopped_early.emplace_back(take);
        takers.emplace_back(take);
    }
    for (int i = 0; i < kElements; ++i) {
        other_->queues->Push("q", std::to_string(i));
        // After element 4000 is pushed, two of the four takers are told to stop while the pushing
        // goes on.
        if (i == kElements / 2)
            for (auto& taker : stopped_early) taker.request_stop();
    }
    while (total < kElements) std::this_thread::yield();
    // Destroying a jthread requests its stop and joins it, which ends the wait on the empty queue.
    takers.clear();
    // The total alone would not show an element taken twice in place of a lost one.
    for (const auto& count : taken) ASSERT_EQ(count, 1);
}

TEST_P(QueuesTest, AStoppedTakerLeavesTheRest) {
    const auto& queues = one_->queues;
    queues->Push("rest", "left");
    std::stop_source stop;
    // Requested before the call, so the stop has to win over an element that is ready.
    stop.request_stop();
    EXPECT_EQ(queues->WaitAndPop("rest", stop.get_token()), std::nullopt);
    EXPECT_EQ(queues->WaitAndPop("rest", {}), "left");
}

TEST_P(QueuesTest, AWaitingTakerStopsQuickly) {
    std::jthread taker([&](std::stop_token stop) { EXPECT_EQ(one_->queues->WaitAndPop("empty", stop), std::nullopt); });
    // Gives the taker time to be well into its wait.
    std::this_thread::sleep_for(1200ms);
    // Assigning an empty jthread requests the stop and joins, so the time measured is what the
    // waiting call needs to return.
    EXPECT_LT(TimeOf([&] { taker = {}; }), 500ms);
}

}  // namespace
}  // namespace state
