/*
 * Checks both ways out of the cache: by age and by number.
 */
#include "base/cache/ttl_cache.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(TtlCache, ForgetsWhatHasExpired) {
    // With no lifetime an entry ends at the moment it is kept, which already counts as expired, so
    // the test needn't wait.
    TtlCache cache(3, std::chrono::seconds(0));
    cache.Keep("a", "1");
    EXPECT_FALSE(cache.Find("a"));
}

TEST(TtlCache, KeepsTheNewestUpToItsMax) {
    TtlCache cache(3, std::chrono::hours(1));
    for (int key = 0; key < 100; ++key) cache.Keep(std::to_string(key), "old");
    // Replaces an entry, so the size stays at three and 97 and 98 survive.
    cache.Keep("99", "new");
    for (int key = 0; key < 100; ++key) EXPECT_EQ(cache.Find(std::to_string(key)).has_value(), key >= 97) << key;
    EXPECT_EQ(cache.Find("99"), "new");
}

}  // namespace
}  // namespace base
