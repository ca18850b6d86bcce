/*
 * Checks that time and node can be read back from identifiers, that unreadable text counts as 0,
 * and that two threads sharing a generator get growing numbers without duplicates.
 */
#include "base/uid.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace {

using base::Time;
using std::chrono::milliseconds;

constexpr std::int64_t kEpoch = 1672502400000;

TEST(Uid, TellsWhenItWasGenerated) {
    // 4194304000 is 1000 shifted by 22 bits, while 2457601 fits below those bits and so has no
    // milliseconds.
    const struct {
        const char* uid;
        std::int64_t since_epoch;
    } cases[] = {
        {"159269466932342791", 1710475200000 - kEpoch},  // 2024-03-15 12:00 at UTC+8
        {"2457601", 0},
        {"4194304000", 1000},
        {"", 0},
        {"12x", 0},
        {"-4194304000", 0},
        {"99999999999999999999999", 0},
    };
    for (const auto& one : cases)
        EXPECT_EQ(base::SnowflakeUidToTime(one.uid), Time(milliseconds(kEpoch + one.since_epoch))) << one.uid;
}

TEST(Uid, NodeNumberIsTheLowEndOfTheAddress) {
    // The last two bytes give 1 * 256 + 23.
    EXPECT_EQ(base::NodeNumber("192.168.1.23"), 279);
    EXPECT_EQ(base::NodeNumber("10.0.255.255"), 1023);
    EXPECT_EQ(base::NodeNumber(""), 0);
}

TEST(Uid, GrowsStrictlyWhereverItIsGenerated) {
    base::UidGenerator uids(279);
    const auto draw = [&](std::vector<std::int64_t>& drawn) {
        for (int i = 0; i < 20'000; ++i) drawn.push_back(std::stoll(uids.GenerateUid()));
    };
    std::vector<std::int64_t> all;
    std::vector<std::int64_t> other;
    std::jthread thread([&] { draw(other); });
    draw(all);
    // The other thread must have ended before its numbers are read.
    thread.join();
    for (const auto* drawn : {&all, &other})
        EXPECT_EQ(std::adjacent_find(drawn->begin(), drawn->end(), std::greater_equal<>()), drawn->end());
    all.insert(all.end(), other.begin(), other.end());
    // Sorting puts equal numbers side by side, where adjacent_find sees them.
    std::sort(all.begin(), all.end());
    EXPECT_EQ(std::adjacent_find(all.begin(), all.end()), all.end());
    EXPECT_EQ(all.back() >> 12 & 1023, 279);
    const auto age = base::Now() - base::SnowflakeUidToTime(std::to_string(all.back()));
    // Either sign will do, since the wall clock may have moved against the steady one.
    EXPECT_LT(std::chrono::abs(age), std::chrono::seconds(5));
}

}  // namespace
