#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <string>
#include <unordered_map>
#include <utility>

namespace base {

// A map whose entries expire. Each call that takes the current time removes a few expired entries, so they need no
// thread and never pile up. Not thread-safe: the owner locks it.
template <class Value>
class ExpiringMap {
public:
    using Clock = std::chrono::steady_clock;
    using Moment = Clock::time_point;
    static constexpr Moment kNever = Moment::max();

    Value* Find(const std::string& key, Moment now) {
        ClearSome(now);
        const auto found = entries_.find(key);
        return found == entries_.end() || found->second.end->first <= now ? nullptr : &found->second.value;
    }

    Value& Set(const std::string& key, Value value, Moment now, Moment end) {
        ClearSome(now);
        Remove(key);
        const auto entry = entries_.emplace(key, Entry{std::move(value), {}}).first;
        entry->second.end = ends_.emplace(end, &entry->first);
        return entry->second.value;
    }

    // The entry must be there.
    void SetEnd(const std::string& key, Moment end) {
        const auto entry = entries_.find(key);
        ends_.erase(entry->second.end);
        entry->second.end = ends_.emplace(end, &entry->first);
    }

    void Remove(const std::string& key) {
        const auto entry = entries_.find(key);
        if (entry == entries_.end()) return;
        ends_.erase(entry->second.end);
        entries_.erase(entry);
    }

    void RemoveNextToEnd() {
        entries_.erase(entries_.find(*ends_.begin()->second));
        ends_.erase(ends_.begin());
    }

    std::size_t Size() const { return entries_.size(); }

private:
    void ClearSome(Moment now) {
        for (int i = 0; i < 8 && !ends_.empty() && ends_.begin()->first <= now; ++i) RemoveNextToEnd();
    }

    using Ends = std::multimap<Moment, const std::string*>;  // keys of entries_
    struct Entry {
        Value value;
        typename Ends::iterator end;
    };

    std::unordered_map<std::string, Entry> entries_;
    Ends ends_;
};

}  // namespace base
