/*
 * Checks the cache through two bundles, where one must see what the other has written. Expiry is
 * tested against the real clock, so values with a short life are prepared first and judged after a
 * sleep.
 */
#include "state/cache.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/error.h"
#include "state/test_processes.h"

namespace state {
namespace {

using CacheTest = BothFormsTest;
TEST_BOTH_FORMS(CacheTest);

TEST_P(CacheTest, ValuesLiveUntilTheirExpiry) {
    const auto& cache = one_->cache;
    EXPECT_EQ(cache->GetCacheValueString("absent"), std::nullopt);
    EXPECT_FALSE(cache->IsCacheValueExist("absent"));
    EXPECT_FALSE(cache->SetExpiry("absent", 5));
    cache->SetCacheValue("short", "1.5", 1);
    cache->SetCacheValue("prolonged", "a", 1);
    cache->SetCacheValue("overwritten", "a", 1);
    cache->SetCacheValue("cut", "a");
    cache->SetCacheValue("for ever", "a");
    cache->SetCacheValue("deleted", "a");
    // Far beyond the longest expiry that the cache accepts, so it has to be clamped.
    cache->SetCacheValue("huge", "a", INT64_MAX);
    EXPECT_EQ(cache->GetCacheValueFloat64("short"), 1.5);
    // The value is there but its text is "a", so this throws instead of giving an empty optional.
    EXPECT_THROW(cache->GetCacheValueFloat64("cut"), base::Error);
    EXPECT_TRUE(cache->SetExpiry("prolonged", 60));
    EXPECT_TRUE(cache->SetExpiry("cut", 1));
    // Writing without an expiry also removes the old one-second end, so this value outlives the
    // sleep. The add below must leave it at "b".
    cache->SetCacheValue("overwritten", "b");
    cache->DeleteCacheValue("deleted");
    cache->AddCacheValue("overwritten", "c", 60);
    cache->AddCacheValue("added", "a", 1);
    EXPECT_TRUE(cache->IsCacheValueExist("added"));
    cache->ReplaceCacheValue("deleted", "b", 60);
    cache->SetCacheValue("replaced", "a", 1);
    // A zero byte and a byte that isn't valid UTF-8 show that values are kept as raw bytes.
    cache->ReplaceCacheValue("replaced", std::string("\0\xff", 2), 60);
    cache->SetCacheValue("kept", "", 1);
    EXPECT_TRUE(cache->SetExpiry("kept", 0));

    std::this_thread::sleep_for(1100ms);
    for (const char* gone : {"short", "cut", "deleted", "added"}) EXPECT_FALSE(cache->IsCacheValueExist(gone)) << gone;
    for (const char* there : {"prolonged", "overwritten", "for ever", "huge"})
        EXPECT_TRUE(cache->IsCacheValueExist(there)) << there;
    EXPECT_EQ(other_->cache->GetCacheValueString("overwritten"), "b");
    EXPECT_EQ(other_->cache->GetCacheValueString("replaced"), std::string("\0\xff", 2));
    EXPECT_EQ(other_->cache->GetCacheValueString("kept"), "");
}

TEST_P(CacheTest, SortedSetsKeepTheHighestScores) {
    using Additions = std::vector<Cache::Addition>;
    using Texts = std::vector<std::string>;
    one_->cache->AddToSortedSets(
        Additions{{"set", {{"a", 1}, {"b", 2}, {"c", 4.4e17}}, 3}, {"other set", {{"x", 0}}, 1}});
    // Now a has 5, b 2, d 3 and c by far the most. Only three fit, so b falls out. The addition
    // without scores leaves nothing to read.
    other_->cache->AddToSortedSets(Additions{{"set", {{"a", 5}, {"d", 3}}, 3}, {"no set", {}, 1}});
    Texts members = one_->cache->ReadSortedSets(Texts{"set", "no set", "other set"});
    std::ranges::sort(members);
    EXPECT_EQ(members, (Texts{"a", "c", "d", "x"}));
}

TEST_P(CacheTest, CountersThatBelongTogetherBeginTogether) {
    const auto& cache = one_->cache;
    const std::vector<Cache::Counter> both{{"hour", 60}, {"month", 60}};
    using Counts = std::vector<std::int64_t>;
    EXPECT_EQ(cache->CountTogether(both), (Counts{1, 1}));
    EXPECT_EQ(cache->CountTogether(both), (Counts{2, 2}));
    // With one of the two gone, month falls back from 2 to 1 as well.
    cache->DeleteCacheValue("hour");
    EXPECT_EQ(cache->CountTogether(both), (Counts{1, 1}));
    EXPECT_EQ(cache->GetCacheValueString("month"), "1");

    // Counting doesn't extend the TTL.
    const std::vector<Cache::Counter> brief{{"brief", 1}};
    cache->CountTogether(brief);
    std::this_thread::sleep_for(600ms);
    // After 600 ms the counter still lives. After 1200 ms its one second is over, although it was
    // counted in between, so it begins again at 1.
    EXPECT_EQ(cache->CountTogether(brief), Counts{2});
    std::this_thread::sleep_for(600ms);
    EXPECT_EQ(cache->CountTogether(brief), Counts{1});
}

TEST_P(CacheTest, CountsEveryThread) {
    const auto& cache = one_->cache;
    const std::vector<Cache::Counter> both{{"a", 3600}, {"b", 3600}};
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 2000; ++i) {
                cache->CountTogether(both);
                // Traffic on other keys, some of them expiring after one or two seconds, must not
                // disturb the counters.
                cache->SetCacheValue(std::to_string(i), std::to_string(thread), i % 3);
                cache->GetCacheValueString(std::to_string(i + 1));
                cache->DeleteCacheValue(std::to_string(i - 5));
            }
        });
    // Destroying the jthreads joins them, so all 4 times 2000 counts are in before the values are
    // read.
    threads.clear();
    EXPECT_EQ(cache->GetCacheValueString("a"), "8000");
    EXPECT_EQ(cache->GetCacheValueString("b"), "8000");
}

}  // namespace
}  // namespace state
