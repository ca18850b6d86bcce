#include "state/locks.h"

#include <deque>
#include <map>
#include <mutex>
#include <utility>

namespace state {
namespace {

class InMemory final : public Locks {
public:
    LockHandle TryLock(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        return held_.try_emplace(name).second ? Hold(name) : nullptr;
    }

    void Lock(const std::string& name, std::stop_token stop, std::function<void(LockHandle)> begin) override {
        if (stop.stop_requested()) return;
        {
            const std::lock_guard lock(mutex_);
            const auto [place, is_free] = held_.try_emplace(name);
            if (!is_free) return place->second.push_back({std::move(stop), std::move(begin)});
        }
        begin(Hold(name));
    }

private:
    struct Waiter {
        std::stop_token stop;
        std::function<void(LockHandle)> begin;
    };
    struct Holder final : IDistributedLock {
        Holder(InMemory& locks, std::string name) : locks(locks), name(std::move(name)) {}
        ~Holder() override { locks.UnLock(name); }

        InMemory& locks;
        const std::string name;
    };

    LockHandle Hold(const std::string& name) { return std::make_shared<const Holder>(*this, name); }

    // Hands the name to the first who still wants it.
    void UnLock(const std::string& name) {
        for (;;) {
            Waiter next;
            {
                const std::lock_guard lock(mutex_);
                const auto place = held_.find(name);
                if (place->second.empty()) {
                    held_.erase(place);
                    return;
                }
                next = std::move(place->second.front());
                place->second.pop_front();
            }
            if (!next.stop.stop_requested()) return next.begin(Hold(name));
        }
    }

    std::mutex mutex_;
    std::map<std::string, std::deque<Waiter>> held_;  // with those who wait behind the holder
};

}  // namespace

std::unique_ptr<Locks> MemoryLocks() { return std::make_unique<InMemory>(); }

}  // namespace state
