#include "state/cache.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/error.h"

namespace {

using namespace std::chrono_literals;

TEST(Cache, ValuesLiveUntilTheirExpiry) {
    const auto cache = state::MemoryCache();
    EXPECT_EQ(cache->GetCacheValueString("absent"), std::nullopt);
    EXPECT_FALSE(cache->IsCacheValueExist("absent"));
    EXPECT_FALSE(cache->SetExpiry("absent", 5));
    cache->SetCacheValue("short", "1.5", 1);
    cache->SetCacheValue("prolonged", "a", 1);
    cache->SetCacheValue("overwritten", "a", 1);
    cache->SetCacheValue("cut", "a");
    cache->SetCacheValue("for ever", "a");
    cache->SetCacheValue("deleted", "a");
    cache->SetCacheValue("huge", "a", INT64_MAX);
    EXPECT_EQ(cache->GetCacheValueFloat64("short"), 1.5);
    EXPECT_THROW(cache->GetCacheValueFloat64("cut"), base::Error);
    EXPECT_TRUE(cache->SetExpiry("prolonged", 60));
    EXPECT_TRUE(cache->SetExpiry("cut", 1));
    cache->SetCacheValue("overwritten", "b");
    cache->DeleteCacheValue("deleted");
    cache->AddCacheValue("overwritten", "c", 60);
    cache->AddCacheValue("added", "a", 1);
    EXPECT_TRUE(cache->IsCacheValueExist("added"));

    std::this_thread::sleep_for(1100ms);
    for (const char* gone : {"short", "cut", "deleted", "added"}) EXPECT_FALSE(cache->IsCacheValueExist(gone)) << gone;
    for (const char* there : {"prolonged", "overwritten", "for ever", "huge"})
        EXPECT_TRUE(cache->IsCacheValueExist(there)) << there;
    EXPECT_EQ(cache->GetCacheValueString("overwritten"), "b");
}

TEST(Cache, CountersThatBelongTogetherBeginTogether) {
    const auto cache = state::MemoryCache();
    const std::vector<state::Cache::Counter> both{{"hour", 60}, {"month", 60}};
    using Counts = std::vector<std::int64_t>;
    EXPECT_EQ(cache->CountTogether(both), (Counts{1, 1}));
    EXPECT_EQ(cache->CountTogether(both), (Counts{2, 2}));
    cache->DeleteCacheValue("hour");
    EXPECT_EQ(cache->CountTogether(both), (Counts{1, 1}));
    EXPECT_EQ(cache->GetCacheValueString("month"), "1");

    // The life isn't prolonged by counting.
    const std::vector<state::Cache::Counter> brief{{"brief", 1}};
    cache->CountTogether(brief);
    std::this_thread::sleep_for(600ms);
    EXPECT_EQ(cache->CountTogether(brief), Counts{2});
    std::this_thread::sleep_for(600ms);
    EXPECT_EQ(cache->CountTogether(brief), Counts{1});
}

TEST(Cache, CountsEveryThread) {
    const auto cache = state::MemoryCache();
    const std::vector<state::Cache::Counter> both{{"a", 60}, {"b", 60}};
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 2000; ++i) {
                cache->CountTogether(both);
                cache->SetCacheValue(std::to_string(i), std::to_string(thread), i % 3);
                cache->GetCacheValueString(std::to_string(i + 1));
                cache->DeleteCacheValue(std::to_string(i - 5));
            }
        });
    threads.clear();
    EXPECT_EQ(cache->GetCacheValueString("a"), "8000");
    EXPECT_EQ(cache->GetCacheValueString("b"), "8000");
}

}  // namespace
