/*
 * Keeps cached values and sorted sets in this process's memory, and turns cached text into
 * numbers. Values live in an expiring map and sets in a plain one, each under its own mutex. A
 * method holds that mutex from start to end, which makes a look-up and the write that depends on
 * it one step.
 */
#include "state/cache.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <mutex>

#include "base/cache/expiring_map.h"
#include "base/error.h"

namespace state {
namespace {

// Accepts the text only when the number spans all of it. For "12a" reading stops at the a, so the
// end check fails and it throws, as it does for empty text.
template <class Number>
Number Parse(const std::string& key, const std::string& text) {
    Number number{};
    const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size())
        throw base::Error(base::codes::kInternal, text + " invalid", "the cached " + key + " is no number");
    return number;
}

class InMemory final : public Cache {
public:
    void SetCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        const std::lock_guard lock(mutex_);
        const auto now = Clock::now();
        values_.Set(key, std::move(value), now, End(now, seconds));
    }

    void AddCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        const std::lock_guard lock(mutex_);
        const auto now = Clock::now();
        if (!values_.Find(key, now)) values_.Set(key, std::move(value), now, End(now, seconds));
    }

    void ReplaceCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        const std::lock_guard lock(mutex_);
        const auto now = Clock::now();
        if (values_.Find(key, now)) values_.Set(key, std::move(value), now, End(now, seconds));
    }

    void DeleteCacheValue(const std::string& key) override {
        const std::lock_guard lock(mutex_);
        values_.Remove(key);
    }

    std::optional<std::string> GetCacheValueString(const std::string& key) override {
        const std::lock_guard lock(mutex_);
        const std::string* value = values_.Find(key, Clock::now());
        // Copied under the mutex, since another thread may overwrite or remove the value right
        // after.
        return value ? std::optional(*value) : std::nullopt;
    }

    bool IsCacheValueExist(const std::string& key) override {
        const std::lock_guard lock(mutex_);
        return values_.Find(key, Clock::now()) != nullptr;
    }

    bool SetExpiry(const std::string& key, std::int64_t seconds) override {
        const std::lock_guard lock(mutex_);
        const auto now = Clock::now();
        if (!values_.Find(key, now)) return false;
        // Only the end moves. With 0 seconds a value that was about to expire stays for good.
        values_.SetEnd(key, End(now, seconds));
        return true;
    }

    // Reads everything first and writes afterwards. With hour and month both at 5 they become 6
    // and keep their ends; with hour gone, month's 5 is discarded and both are set to 1. No
    // counters give an empty result.
    std::vector<std::int64_t> CountTogether(std::span<const Counter> counters) override {
        const std::lock_guard lock(mutex_);
        // One moment for all, or a value could expire while the next one is looked up.
        const auto now = Clock::now();
        std::vector<std::string*> values;
        std::vector<std::int64_t> counts;
        for (const Counter& counter : counters)
            if (std::string* value = values_.Find(counter.key, now)) {
                values.push_back(value);
                // Parsing comes before the first write, so a value that is no number throws with
                // all counters unchanged.
                counts.push_back(Parse<std::int64_t>(counter.key, *value) + 1);
            }
        if (values.size() < counters.size()) {
            for (const Counter& counter : counters) values_.Set(counter.key, "1", now, End(now, counter.seconds));
            return std::vector<std::int64_t>(counters.size(), 1);
        }
        // All keys were found and nothing was added since, so the pointers still hold. Writing
        // through them leaves each expiry as it was.
        for (std::size_t i = 0; i < values.size(); ++i) *values[i] = std::to_string(counts[i]);
        return counts;
    }

    void AddToSortedSets(std::span<const Addition> additions) override {
        const std::lock_guard lock(sets_mutex_);
        for (const Addition& addition : additions) {
            std::map<std::string, double>& scores = sets_[addition.key];
            for (const auto& [member, score] : addition.scores) scores[member] = score;
            // Drops the lowest score until the set fits. With a at 5, b at 2, d at 3 and room for
            // two, b goes. Among equal scores the first member in key order goes.
            while (scores.size() > addition.max)
                scores.erase(std::ranges::min_element(scores, {}, [](const auto& entry) { return entry.second; }));
        }
    }

    std::vector<std::string> ReadSortedSets(std::span<const std::string> keys) override {
        const std::lock_guard lock(sets_mutex_);
        std::vector<std::string> members;
        // Uses find so that reading an unknown key doesn't create a set. A member of two sets is
        // listed twice.
        for (const std::string& key : keys)
            if (const auto set = sets_.find(key); set != sets_.end())
                for (const auto& [member, score] : set->second) members.push_back(member);
        return members;
    }

    void DeleteSortedSet(const std::string& key) override {
        const std::lock_guard lock(sets_mutex_);
        sets_.erase(key);
    }

private:
    using Values = base::ExpiringMap<std::string>;
    using Clock = Values::Clock;

    // Zero and negative seconds both mean no end. INT64_MAX is cut to 3,153,600,000 seconds before
    // it is added.
    static Values::Moment End(Values::Moment now, std::int64_t seconds) {
        return seconds <= 0 ? Values::kNever : now + std::chrono::seconds(std::min(seconds, kMaxSeconds));
    }

    std::mutex mutex_;
    Values values_;
    std::mutex sets_mutex_;
    std::map<std::string, std::map<std::string, double>> sets_;
};

}  // namespace

// Built on the virtual string getter, so implementations needn't provide it. Text that is no
// number throws.
std::optional<double> Cache::GetCacheValueFloat64(const std::string& key) {
    const auto text = GetCacheValueString(key);
    return text ? std::optional(Parse<double>(key, *text)) : std::nullopt;
}

std::unique_ptr<Cache> MemoryCache() { return std::make_unique<InMemory>(); }

}  // namespace state
