/*
 * Checks how the pool grows, stops and survives exceptions, and how periodic tasks repeat and end.
 * Latches and counters show from outside what the threads are doing.
 */
#include "base/workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>

namespace base {
namespace {

using namespace std::chrono_literals;

TEST(Workers, GrowsWhileJobsBlockAndNoFurther) {
    constexpr int kMax = 5;
    std::latch all_blocked(kMax);
    std::latch release(1);
    std::atomic<int> at_work = 0;
    std::atomic<int> done = 0;
    // Declared last, so that its destructor joins the threads before the latches and counters that
    // the jobs use are gone.
    Workers workers("test", kMax);
    for (int i = 0; i < kMax; i++)
        workers.Post([&] {
            at_work++;
            all_blocked.count_down();
            release.wait();
        });
    all_blocked.wait();  // ends only when five threads run, although nobody posts any more
    for (int i = 0; i < 100; i++) workers.Post([&] { done++; });
    // Time in which a sixth thread, if there were one, would take a queued job.
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(at_work, kMax);
    EXPECT_EQ(done, 0);
    // Without this the destructor would wait forever for the blocked jobs.
    release.count_down();
    while (done < 100) std::this_thread::yield();
}

TEST(Workers, FinishesWhatRunsAndDropsTheRest) {
    std::atomic<int> begun = 0;
    std::atomic<int> done = 0;
    {
        Workers workers("test", 1);
        // An int is no std::exception, so this reaches the last handler of RunSafely.
        workers.Post([] { throw 1; });  // must not end the pool
        for (int i = 0; i < 3; i++)
            workers.Post([&] {
                begun++;
                std::this_thread::sleep_for(50ms);
                done++;
            });
        while (begun == 0) std::this_thread::yield();
    }
    // The only thread was still in the first job when the destructor dropped the other two.
    EXPECT_EQ(begun, 1);
    EXPECT_EQ(done, 1);
}

TEST(PeriodicTask, RepeatsUntilDestroyedAlsoAfterFailures) {
    std::atomic<int> runs = 0;
    {
        const PeriodicTask every("often", 1ms, [&](std::stop_token) {
            runs++;
            throw std::runtime_error("a job that fails");
        });
        while (runs < 3) std::this_thread::yield();
    }
    const int at_end = runs;
    std::this_thread::sleep_for(10ms);
    EXPECT_EQ(runs, at_end);

    const auto start = std::chrono::steady_clock::now();
    {
        const PeriodicTask rare("rare", 1h, [&](std::stop_token) { runs++; });
    }
    // The destructor must break off the pause instead of waiting out the hour.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(runs, at_end);
}

TEST(PeriodicTask, MayRunAtOnce) {
    // Needs no atomic, since the destructor joins the thread before the value is read.
    int runs = 0;
    {
        const PeriodicTask rare(
            "rare", 1h, [&](std::stop_token) { runs++; }, PeriodicTask::FirstRun::AtOnce);
    }
    EXPECT_EQ(runs, 1);
}

}  // namespace
}  // namespace base
