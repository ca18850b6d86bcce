/*
 * Checks the pauses by count, by count with a reset, and by age. The durations are plain numbers,
 * so no test waits or reads a clock.
 */
#include "base/backoff.h"

#include <gtest/gtest.h>

#include <vector>

namespace base {
namespace {

using namespace std::chrono_literals;

// Doubling 800us would give 1.6ms, so the fourth pause is cut to 1ms and stays there.
TEST(Backoff, DoublesUpToItsLongestPause) {
    Backoff backoff(200us, 1ms);
    std::vector<Backoff::Pause> pauses;
    while (pauses.size() < 5) pauses.push_back(backoff.Next());
    EXPECT_EQ(pauses, (std::vector<Backoff::Pause>{200us, 400us, 800us, 1ms, 1ms}));
}

TEST(Backoff, BeginsAnewAfterWhatHasWorkedForLong) {
    Backoff backoff(1s, 10s);
    EXPECT_EQ(backoff.NextAfter(0s), 1s);
    // Having worked for exactly the longest pause isn't enough to begin anew; it takes more, as
    // the 11s below.
    EXPECT_EQ(backoff.NextAfter(10s), 2s);
    EXPECT_EQ(backoff.NextAfter(11s), 1s);
    EXPECT_EQ(backoff.NextAfter(0s), 2s);
}

TEST(Backoff, GrowsWithTheAgeOfWhatWaits) {
    constexpr Backoff kBackoff(5s, 1min);
    // The clock may have been set back.
    EXPECT_EQ(kBackoff.ForAge(-1h), 5s);
    EXPECT_EQ(kBackoff.ForAge(17s), 17s);
    EXPECT_EQ(kBackoff.ForAge(1h), 1min);
}

}  // namespace
}  // namespace base
