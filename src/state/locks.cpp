/*
 * Keeps named locks within one process and builds the two blocking calls on the asynchronous one.
 * A name is held while it has an entry in the map, whose queue lists the waiters. Destroying the
 * last handle runs UnLock, which passes the entry to the next waiter or erases it.
 */
#include "state/locks.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "storage/database.h"

namespace state {
namespace {

class InMemory final : public Locks {
public:
    explicit InMemory(std::int64_t member) : member_(member) {}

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
        // Outside the mutex, because the callback may drop the handle at once, and that calls
        // UnLock, which locks the same mutex.
        begin(Hold(name));
    }

    std::optional<std::int64_t> HolderOf(const std::string& name) override {
        const std::lock_guard lock(mutex_);
        return held_.contains(name) ? std::optional(member_) : std::nullopt;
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

    // Only for a caller that has just inserted the entry or is passing it on, since each Holder
    // gives the lock back once.
    LockHandle Hold(const std::string& name) { return std::make_shared<const Holder>(*this, name); }

    // Passes the lock to the first waiter that hasn't given up.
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
            // The entry stays in the map during the hand-over, so no TryLock can slip in between.
            // A waiter that gave up is dropped and the next one is tried.
            if (!next.stop.stop_requested()) return next.begin(Hold(name));
        }
    }

    const std::int64_t member_;
    std::mutex mutex_;
    std::map<std::string, std::deque<Waiter>> held_;  // with those who wait behind the holder
};

// Shared, because the turn may come just as the caller gives up.
struct Turn {
    std::mutex mutex;
    std::condition_variable_any came;
    LockHandle held;
};

// When the lock is free the callback may run before this returns, so callers have to check `held`
// and not rely on the notification alone.
std::shared_ptr<Turn> Enqueue(Locks& locks, const std::string& name, std::stop_token stop) {
    auto turn = std::make_shared<Turn>();
    locks.Lock(name, std::move(stop), [turn](LockHandle held) {
        const std::lock_guard lock(turn->mutex);
        turn->held = std::move(held);
        turn->came.notify_one();
    });
    return turn;
}

}  // namespace

LockHandle Locks::WaitForLock(const std::string& name, std::stop_token stop) {
    const auto turn = Enqueue(*this, name, stop);
    std::unique_lock lock(turn->mutex);
    // If the turn comes after this has given up, the callback owns the last Turn, and the handle
    // in it is released with it.
    turn->came.wait(lock, stop, [&] { return turn->held != nullptr; });
    return std::move(turn->held);
}

LockHandle Locks::LockOrThrow(const std::string& name) {
    using namespace std::chrono_literals;
    std::stop_source give_up;
    const auto turn = Enqueue(*this, name, give_up.get_token());
    try {
        for (const auto end = std::chrono::steady_clock::now() + 1min; std::chrono::steady_clock::now() < end;) {
            std::unique_lock lock(turn->mutex);
            if (turn->came.wait_for(lock, 500ms, [&] { return turn->held != nullptr; })) return std::move(turn->held);
            // Unlocked, or a callback that brings the turn would have to wait for the call below.
            lock.unlock();
            HolderOf(name);  // throws when the database is away
        }
        throw storage::Unavailable("the lock " + name + " wasn't free in time");
    } catch (...) {
        // Makes the queue pass over this request, which would otherwise still be served later.
        give_up.request_stop();
        throw;
    }
}

std::unique_ptr<Locks> MemoryLocks(std::int64_t member) { return std::make_unique<InMemory>(member); }

}  // namespace state
