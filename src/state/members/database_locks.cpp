#include "state/members/database_locks.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "base/log/log.h"
#include "base/workers.h"
#include "state/broadcast.h"
#include "state/members/lock_rows.h"
#include "state/membership.h"

namespace state {
namespace {

using Want = LockWish::Want;

constexpr const char* kHandOverChannel = "lock_hand_over";
constexpr std::chrono::milliseconds kPollInterval(100);
constexpr int kMaxWorkers = 16;

class InDatabase final : public Locks {
public:
    InDatabase(storage::Database& database, Membership& membership, Broadcast& broadcast)
        : database_(database), membership_(membership), broadcast_(broadcast) {
        hand_overs_ = broadcast.Subscribe(kHandOverChannel, [this](const std::string& resource) {
            const std::lock_guard lock(mutex_);
            if (const auto entry = entries_.find(resource); entry != entries_.end()) SettleSoon(entry);
        });
        poll_.emplace("poll locks", kPollInterval, [this](std::stop_token) { Poll(); });
        sweep_.emplace("sweep locks", membership.Lease(), [this](std::stop_token) { Sweep(); });
    }

    ~InDatabase() override {
        hand_overs_.reset();
        poll_.reset();
        sweep_.reset();
        workers_.Stop();
        // A lock that isn't released here is free as soon as the member's row is gone.
        for (const auto& [resource, entry] : entries_)
            if (!TrySettle(resource, {.member = membership_.Id()})) break;
    }

    LockHandle TryLock(const std::string& name) override {
        if (!membership_.HasFreshLease()) return nullptr;
        const std::string resource = LockResource(name);
        std::unique_lock lock(mutex_);
        auto entry = entries_.end();
        const auto is_wanted = [&] { return entry->second.holder || !entry->second.waiters.empty(); };
        // A release that is under way is no reason to fail.
        settled_.wait(lock, [&] {
            entry = entries_.try_emplace(resource).first;
            return is_wanted() || !entry->second.isSettling;
        });
        if (is_wanted()) return nullptr;
        entry->second.name = name;
        entry->second.isSettling = true;
        const bool is_held = Settle(lock, entry, Want::IfFree);
        LockHandle held = is_held ? Hold(entry) : nullptr;
        EndSettling(entry);
        return held;
    }

    void Lock(const std::string& name, std::stop_token stop, std::function<void(LockHandle)> begin) override {
        if (stop.stop_requested()) return;
        const std::string resource = LockResource(name);
        const std::lock_guard lock(mutex_);
        const auto entry = entries_.try_emplace(resource).first;
        entry->second.name = name;
        entry->second.waiters.push_back({std::move(stop), std::move(begin)});
        if (entry->second.waiters.size() == 1) SettleSoon(entry);
    }

    std::optional<std::int64_t> HolderOf(const std::string& name) override {
        return ReadLockHolder(database_, LockResource(name));
    }

private:
    struct Waiter {
        std::stop_token stop;
        std::function<void(LockHandle)> begin;
    };

    // A name that this process holds, waits for, or may still have in a row.
    struct Entry {
        std::string name;
        std::deque<Waiter> waiters;
        std::optional<std::stop_source> holder;
        std::int64_t member = 0;  // the member id under which the row was last settled
        bool hasHadTurn = false;
        bool isInRow = false;     // this member may be in the row; also set after a failure
        bool isSettling = false;  // one thread at a time works on the row, and the entry stays meanwhile
        bool hasNews = false;     // something changed while it was settling
    };
    using Place = std::map<std::string, Entry>::iterator;  // by resource

    struct Holder final : IDistributedLock {
        Holder(InDatabase& locks, Place entry) : locks(locks), entry(entry), stop(entry->second.holder->get_token()) {}
        ~Holder() override { locks.Release(entry); }
        std::stop_token StopToken() const override { return stop; }

        InDatabase& locks;
        const Place entry;
        const std::stop_token stop;
    };

    void Release(Place entry) {
        const std::lock_guard lock(mutex_);
        entry->second.holder.reset();
        SettleSoon(entry);
    }

    // Passes the lock to the first waiter that hasn't given up, or releases it.
    void ServeWaiters(Place entry) {
        // Waiters are destroyed without the mutex: what they have captured may hold other locks.
        std::vector<Waiter> gone;
        std::unique_lock lock(mutex_);
        std::deque<Waiter>& waiters = entry->second.waiters;
        const auto has_waiter = [&] {
            for (; !waiters.empty() && waiters.front().stop.stop_requested(); waiters.pop_front())
                gone.push_back(std::move(waiters.front()));
            return !waiters.empty();
        };
        const bool is_held = Settle(lock, entry, has_waiter() ? Want::Turn : Want::Nothing);
        if (!is_held || !has_waiter()) return EndSettling(entry);
        const Waiter next = std::move(waiters.front());
        waiters.pop_front();
        LockHandle held = Hold(entry);
        EndSettling(entry);
        lock.unlock();
        next.begin(std::move(held));
    }

    // Tells holders of a lost lease, and makes up for lost broadcasts, dead holders and failed statements.
    void Poll() {
        std::vector<std::stop_source> lost;
        {
            const std::lock_guard lock(mutex_);
            for (auto entry = entries_.begin(); entry != entries_.end(); ++entry) {
                if (entry->second.holder && !IsValid(entry->second)) lost.push_back(*entry->second.holder);
                if (!entry->second.isSettling) SettleSoon(entry);
            }
        }
        for (std::stop_source& holder : lost) holder.request_stop();
    }

    // Finds rows that nobody here knows of: those of dead members, and those of a commit that arrived late.
    void Sweep() {
        if (!membership_.HasFreshLease()) return;
        const std::vector<std::string> resources = ReadOwnAndOrphanedLocks(database_, membership_.Id());
        const std::lock_guard lock(mutex_);
        for (const std::string& resource : resources)
            if (const auto [entry, is_new] = entries_.try_emplace(resource); is_new) SettleSoon(entry);
    }

    std::optional<LockOutcome> TrySettle(const std::string& resource, const LockWish& wish) {
        try {
            const LockOutcome outcome = SettleLock(database_, resource, wish);
            if (outcome.isHandedOver) broadcast_.Publish(kHandOverChannel, resource);
            is_failing_ = false;
            return outcome;
        } catch (const std::exception& error) {
            if (!is_failing_.exchange(true))
                base::log::Warning("The lock {} can't be stored: {}", resource, error.what());
            return std::nullopt;
        }
    }

    // The functions below are called with the mutex locked.

    bool IsValid(const Entry& entry) const { return membership_.HasFreshLease() && entry.member == membership_.Id(); }

    LockHandle Hold(Place entry) {
        entry->second.holder.emplace();
        entry->second.hasHadTurn = true;
        return std::make_shared<const Holder>(*this, entry);
    }

    void SettleSoon(Place entry) {
        if (entry->second.holder) return;
        if (std::exchange(entry->second.isSettling, true)) entry->second.hasNews = true;
        else workers_.Post([this, entry] { ServeWaiters(entry); });
    }

    // Unlocks the mutex for the statements. Returns whether the lock is this process's.
    bool Settle(std::unique_lock<std::mutex>& lock, Place place, Want want) {
        Entry& entry = place->second;
        entry.member = membership_.Id();
        entry.hasNews = false;
        const LockWish wish{entry.member, want, entry.hasHadTurn, entry.name};
        lock.unlock();
        const std::optional<LockOutcome> outcome = TrySettle(place->first, wish);
        lock.lock();
        entry.isInRow = !outcome || outcome->isHeld || want == Want::Turn;
        if (outcome) entry.hasHadTurn = false;
        return outcome && outcome->isHeld && IsValid(entry);
    }

    void EndSettling(Place place) {
        Entry& entry = place->second;
        entry.isSettling = false;
        settled_.notify_all();
        if (!entry.isInRow && entry.waiters.empty()) entries_.erase(place);
        else if (entry.hasNews) SettleSoon(place);
    }

    storage::Database& database_;
    Membership& membership_;
    Broadcast& broadcast_;
    std::atomic<bool> is_failing_ = false;
    std::mutex mutex_;
    std::condition_variable settled_;
    base::Workers workers_{"locks", kMaxWorkers};
    std::map<std::string, Entry> entries_;
    std::optional<base::PeriodicTask> poll_;
    std::optional<base::PeriodicTask> sweep_;
    Subscription hand_overs_;
};

}  // namespace

std::unique_ptr<Locks> DatabaseLocks(storage::Database& database, Membership& membership, Broadcast& broadcast) {
    return std::make_unique<InDatabase>(database, membership, broadcast);
}

}  // namespace state
