/*
 * Checks that a window refuses hits beyond its limit and opens anew after its period, and that a
 * full table evicts old windows.
 */
#include "state/limits.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace {

using namespace std::chrono_literals;

TEST(Limits, RefuseWhatExceedsAWindow) {
    state::Limits limits;
    const state::Limit sign_in{"signIn", 200ms, 2};
    const state::Limit general{"general", 200ms, 100};
    EXPECT_EQ(limits.Count(sign_in, "a").remaining, 1);
    EXPECT_FALSE(limits.Count(sign_in, "a").reached);
    const auto refused = limits.Count(sign_in, "a");
    EXPECT_TRUE(refused.reached);
    EXPECT_EQ(refused.limit, 2);
    EXPECT_EQ(refused.remaining, 0);
    // The window ends within 200 ms and whole seconds are compared, hence the tolerance.
    EXPECT_NEAR(static_cast<double>(refused.reset), static_cast<double>(std::time(nullptr)), 2);
    EXPECT_FALSE(limits.Count(sign_in, "b").reached);
    EXPECT_EQ(limits.Count(general, "a").remaining, 99);
    std::this_thread::sleep_for(250ms);
    EXPECT_FALSE(limits.Count(sign_in, "a").reached);
}

TEST(Limits, NewKeysEvictTheOldestWindowsOnly) {
    state::Limits limits(100);
    const state::Limit limit{"signIn", 60s, 1000};
    for (int i = 0; i < 1000; ++i) limits.Count(limit, std::to_string(i));
    // Of 1000 windows the last 100 remain. So "999" is on its second hit, while "0" was evicted
    // and begins again.
    EXPECT_EQ(limits.Count(limit, "999").remaining, 998);
    EXPECT_EQ(limits.Count(limit, "0").remaining, 999);
}

}  // namespace
