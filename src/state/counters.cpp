/*
 * Keeps named counters in a map within this process, with one mutex held through each operation so
 * that no update is lost. A removed counter reads as 0 again.
 */
#include "state/counters.h"

#include <mutex>
#include <unordered_map>

namespace state {
namespace {

class InMemory final : public Counters {
public:
    void Set(const std::string& name, std::int64_t value) override {
        const std::lock_guard lock(mutex_);
        values_[name] = value;
    }

    std::int64_t Get(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        const auto found = values_.find(name);
        // Looks up without inserting, so asking for unknown names doesn't grow the map.
        return found == values_.end() ? 0 : found->second;
    }

    std::int64_t Incr(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        // A new entry starts at 0, so the first call gives 1.
        return ++values_[name];
    }

    std::int64_t Decr(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        return --values_[name];
    }

    void Remove(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        values_.erase(name);
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::string, std::int64_t> values_;
};

}  // namespace

std::unique_ptr<Counters> MemoryCounters() { return std::make_unique<InMemory>(); }

}  // namespace state
