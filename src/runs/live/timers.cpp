/*
 * Keeps callbacks in a map sorted by moment, and one thread sleeps until the first is due, takes
 * it out and calls it. `At` and `Cancel` change the map from other threads under the same mutex.
 */
#include "runs/live/timers.h"

#include <pthread.h>

#include <algorithm>

#include "base/log/log.h"

namespace runs {
namespace {

// The longest wait without a look at the clock: a condition variable doesn't notice that the machine has slept.
constexpr std::chrono::seconds kLook{10};

}  // namespace

Timers::Timers() : thread_([this] { Run(); }) {}

Timers::~Timers() {
    {
        const std::lock_guard lock(mutex_);
        // Set under the lock, so that `Run` can't miss it between its check and its wait.
        ending_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

Timers::Id Timers::At(base::SteadyTime moment, std::function<void()> call) {
    const std::lock_guard lock(mutex_);
    // The counter keeps ids unique: two calls for the same moment both stay, and fire in the order
    // they were added.
    const auto added = calls_.emplace(Id(moment, ++added_), std::move(call)).first;
    // Only a new first entry shortens the current wait.
    if (added == calls_.begin()) changed_.notify_one();
    return added->first;
}

void Timers::Cancel(const Id& id) {
    decltype(calls_)::node_type call;  // destroyed outside the lock
    const std::lock_guard lock(mutex_);
    call = calls_.extract(id);
}

void Timers::Run() {
    pthread_setname_np(pthread_self(), "timers");
    std::unique_lock lock(mutex_);
    while (!ending_) {
        if (calls_.empty()) {
            changed_.wait(lock);
            continue;
        }
        const base::SteadyTime next = calls_.begin()->first.first;
        if (const base::SteadyTime now = base::SteadyNow(); now < next) {
            // A call due in 25 s is waited for in steps of 10, 10 and 5 s.
            changed_.wait_for(lock, std::min<base::SteadyClock::duration>(next - now, kLook));
            continue;
        }
        auto call = std::move(calls_.extract(calls_.begin()).mapped());
        // Unlocked, so that the callback may itself use `At` or `Cancel`.
        lock.unlock();
        try {
            call();
        } catch (const std::exception& error) {
            base::log::Error("timers: {}", error.what());
        }
        // Destroys what the callback captured while the mutex is still free.
        call = nullptr;
        lock.lock();
    }
}

}  // namespace runs
