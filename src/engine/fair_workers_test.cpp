/*
 * Tests how threads are shared out: a project whose jobs hang leaves the reserved threads to
 * others, and waiting projects alternate. Atomics hold jobs back until the queues are filled.
 */
#include "engine/fair_workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace engine {
namespace {

using namespace std::chrono_literals;

TEST(FairWorkersTest, AProjectWhoseJobsHangHoldsUpNoOther) {
    std::atomic<bool> hangs = true;
    std::atomic<int> hanging = 0;
    std::mutex mutex;
    std::vector<std::string> ended;
    const auto note = [&](std::string name) {
        return [&, name = std::move(name)] {
            const std::lock_guard lock(mutex);
            ended.push_back(name);
        };
    };
    // Polls each millisecond and gives up after 10 seconds, so a failure doesn't hang the test.
    const auto eventually = [](const auto& holds) {
        for (const auto end = std::chrono::steady_clock::now() + 10s; std::chrono::steady_clock::now() < end;
             std::this_thread::sleep_for(1ms))
            if (holds()) return true;
        return false;
    };
    const auto count = [&] {
        const std::lock_guard lock(mutex);
        return ended.size();
    };
    FairWorkers workers("test", 10);
    for (int job = 0; job < 60; ++job)
        workers.Post("silent", [&] {
            ++hanging;
            hangs.wait(true);
        });
    // Of 10 threads 2 are reserved, so the eighth job leaves 2 free and the other 52 wait.
    EXPECT_TRUE(eventually([&] { return hanging == 8; }));
    for (int job = 0; job < 5; ++job)
        for (const char* project : {"a", "b"}) workers.Post(project, note(project));
    EXPECT_TRUE(eventually([&] { return count() == 10; }));
    EXPECT_EQ(hanging, 8);
    // Jobs that begin after this don't block, so all 60 get through.
    hangs = false;
    hangs.notify_all();
    EXPECT_TRUE(eventually([&] { return hanging == 60; }));
}

TEST(FairWorkersTest, ProjectsTakeTurns) {
    std::atomic<bool> waits = true;
    std::string order;  // one thread writes it
    FairWorkers workers("test", 1);
    // Holds the only thread, so that the jobs below are all queued before any begins.
    workers.Post("first", [&] { waits.wait(true); });
    for (const char* project : {"a", "a", "a", "b", "b", "c"})
        workers.Post(project, [&, project] { order += project; });
    std::atomic<bool> is_done = false;
    // Queued behind the other jobs of "a", it runs last: a, b, c, a, b, a, then this one.
    workers.Post("a", [&] {
        is_done = true;
        is_done.notify_all();
    });
    waits = false;
    waits.notify_all();
    is_done.wait(false);
    EXPECT_EQ(order, "abcaba");
}

}  // namespace
}  // namespace engine
