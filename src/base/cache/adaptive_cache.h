#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

namespace base {

// Caches each value for ten times as long as it took to compute. So a small server always gives fresh figures, and a
// large one spends little time on them. Callers that ask while a value is being computed wait for that result.
template <class T>
class AdaptiveCache {
public:
    template <class Find>
    T Get(const std::string& key, Find&& find) {
        const std::shared_ptr<Entry> entry = EntryOf(key);
        const std::lock_guard lock(entry->mutex);
        const auto began = Clock::now();
        if (began < entry->until) return entry->value;
        entry->value = find();
        const auto found = Clock::now();
        entry->until = found + 10 * (found - began);
        return entry->value;
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::size_t kMax = 1000;

    struct Entry {
        std::mutex mutex;
        Clock::time_point until;
        T value;
    };

    std::shared_ptr<Entry> EntryOf(const std::string& key) {
        const std::lock_guard lock(mutex_);
        if (entries_.size() >= kMax) entries_.clear();
        auto& entry = entries_[key];
        if (!entry) entry = std::make_shared<Entry>();
        return entry;
    }

    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<Entry>> entries_;
};

}  // namespace base
