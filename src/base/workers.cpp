#include "base/workers.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/log/log.h"

namespace base {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// An entry that has waited this long shows that the busy threads don't keep up.
constexpr auto kMaxQueueWait = 1ms;
// When nobody has taken an entry for this long, the busy threads are in longer jobs and an idle one is woken at once.
// Quick jobs stay below it, so that one warm thread does them all: waking a second one costs more than it saves.
constexpr auto kLongJob = 50us;
// Quick jobs that come faster than one thread does them are worth a second one.
constexpr auto kBacklog = 100us;
constexpr auto kIdleLimit = 10s;
// While no job ends, so many threads start at a time, twice as many each time: they all wait for something else.
constexpr std::size_t kMaxStarted = 16;
// The system may allow no more threads for a while.
constexpr auto kRestAfterRefusal = 1s;

void NameThread(const std::string& name) { pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()); }

void RunSafely(const std::string& name, const auto& job) {
    try {
        job();
    } catch (const Error& error) {
        log::Error("{}: {} {}", name, error.what(), error.Cause());
    } catch (const std::exception& error) {
        log::Error("{}: {}", name, error.what());
    } catch (...) {
        log::Error("{}: unknown failure", name);
    }
}

}  // namespace

struct Workers::State {
    struct Entry {
        std::function<void()> job;
        Clock::time_point since;
    };
    struct Worker {
        std::thread thread;
        std::condition_variable call;
        bool called = false;
    };

    std::string name;
    std::size_t max;
    std::mutex mutex;
    std::deque<Entry> queue;
    std::vector<std::unique_ptr<Worker>> workers;
    std::vector<Worker*> idle;  // last in, first out, so that the other threads can time out and end
    bool one_comes = false;     // an idle thread was called and hasn't taken an entry yet
    std::vector<std::unique_ptr<Worker>> ended;
    Clock::time_point last_taken;
    std::size_t done = 0;      // jobs
    std::size_t starting = 0;  // new threads that don't work yet
    Clock::time_point may_grow;
    std::condition_variable alarm;
    bool watcher_sleeps = false;
    bool stopping = false;
    std::thread watcher;

    // Unlocks meanwhile, since it takes the system a while. Only one thread at a time may call it.
    void Grow(std::unique_lock<std::mutex>& lock) {
        Worker& worker = *workers.emplace_back(std::make_unique<Worker>());
        ++starting;
        lock.unlock();
        try {
            worker.thread = std::thread([this, &worker] { Work(worker); });
        } catch (...) {
            lock.lock();
            --starting;
            std::erase_if(workers, [&](const auto& one) { return one.get() == &worker; });
            throw;
        }
        lock.lock();
    }

    // So long an entry may wait before one more thread is worth it. For quick jobs two do as much as many, which would
    // only wake each other.
    Clock::duration Patience() const {
        return workers.size() - idle.size() <= 1 ? Clock::duration(kBacklog) : kMaxQueueWait;
    }

    void CallIdle() {
        one_comes = true;
        Worker& worker = *idle.back();
        idle.pop_back();
        worker.called = true;
        worker.call.notify_one();
    }

    void Work(Worker& self) {
        NameThread(name);
        std::unique_lock lock(mutex);
        --starting;
        while (!stopping) {
            if (queue.empty()) {
                self.called = false;
                idle.push_back(&self);
                self.call.wait_for(lock, kIdleLimit, [&] { return self.called || stopping; });
                if (self.called) one_comes = false;
                if (self.called || stopping) continue;
                std::erase(idle, &self);
                if (workers.size() == 1) continue;
                const auto place =
                    std::find_if(workers.begin(), workers.end(), [&](auto& w) { return w.get() == &self; });
                ended.push_back(std::move(*place));
                workers.erase(place);
                return;
            }
            std::function<void()> job = std::move(queue.front().job);
            queue.pop_front();
            last_taken = Clock::now();
            // Many came at once, and nobody may post again before they are done.
            if (!queue.empty() && !idle.empty() && !one_comes && last_taken - queue.front().since > Patience())
                CallIdle();
            lock.unlock();
            RunSafely(name, job);
            job = nullptr;
            lock.lock();
            ++done;
        }
    }

    // Finds a thread for entries that still wait when nobody posts any more.
    void Watch() {
        NameThread(name + "-watch");
        std::size_t done_before = 0;
        std::size_t at_once = 1;
        std::unique_lock lock(mutex);
        while (!stopping) {
            watcher_sleeps = queue.empty();
            if (watcher_sleeps) alarm.wait(lock, [&] { return stopping || !watcher_sleeps; });
            alarm.wait_for(lock, kMaxQueueWait, [&] { return stopping; });
            JoinEnded(lock);
            at_once = done == done_before ? std::min(2 * at_once, kMaxStarted) : 1;
            done_before = done;
            if (stopping || queue.empty() || Clock::now() - queue.front().since < Patience()) continue;
            for (std::size_t count = 0; count < at_once && queue.size() > starting && Help(lock);) ++count;
        }
    }

    // Puts one more thread to work. False when there is none.
    bool Help(std::unique_lock<std::mutex>& lock) {
        if (!idle.empty()) {
            CallIdle();
            return true;
        }
        if (workers.size() >= max || Clock::now() < may_grow) return false;
        try {
            Grow(lock);
            return true;
        } catch (const std::exception& error) {  // also when memory is short
            log::Warning("{}: {} threads must do, since the system allows no more: {}", name, workers.size(),
                         error.what());
            may_grow = Clock::now() + kRestAfterRefusal;
            return false;
        }
    }

    void JoinEnded(std::unique_lock<std::mutex>& lock) {
        if (ended.empty()) return;
        auto done = std::move(ended);
        ended.clear();
        lock.unlock();
        for (auto& worker : done) worker->thread.join();
        lock.lock();
    }
};

Workers::Workers(std::string name, int max) : state_(std::make_unique<State>()) {
    state_->name = std::move(name);
    state_->max = static_cast<std::size_t>(std::max(max, 1));
    std::unique_lock lock(state_->mutex);
    state_->Grow(lock);
    state_->watcher = std::thread([this] { state_->Watch(); });
}

Workers::~Workers() { Stop(); }

void Workers::Stop() {
    std::deque<State::Entry> dropped;
    {
        std::lock_guard lock(state_->mutex);
        if (std::exchange(state_->stopping, true)) return;
        dropped.swap(state_->queue);
        for (auto& worker : state_->workers) worker->call.notify_one();
        state_->alarm.notify_one();
    }
    state_->watcher.join();
    for (auto& worker : state_->workers) worker->thread.join();
    for (auto& worker : state_->ended) worker->thread.join();
}

void Workers::Post(std::function<void()> job) {
    State& state = *state_;
    const auto now = Clock::now();
    std::lock_guard lock(state.mutex);
    if (state.stopping) return;
    state.queue.push_back({std::move(job), now});
    const bool all_idle = state.idle.size() == state.workers.size();
    const bool behind = now - state.last_taken > kLongJob || now - state.queue.front().since > state.Patience();
    if (all_idle || (!state.idle.empty() && behind && !state.one_comes)) {
        state.last_taken = now;
        state.CallIdle();
    } else if (state.watcher_sleeps) {
        state.watcher_sleeps = false;
        state.alarm.notify_one();
    }
}

struct PeriodicTask::State {
    std::jthread thread;
};

PeriodicTask::PeriodicTask(std::string name, std::chrono::milliseconds interval,
                           std::function<void(std::stop_token)> job, FirstRun first_run)
    : state_(std::make_unique<State>()) {
    state_->thread =
        std::jthread([name = std::move(name), interval, job = std::move(job), first_run](std::stop_token stop) {
            if (first_run == FirstRun::AtOnce) RunSafely(name, [&] { job(stop); });
            std::mutex mutex;
            std::condition_variable_any pause;
            std::unique_lock lock(mutex);
            for (;;) {
                pause.wait_for(lock, stop, interval, [] { return false; });
                if (stop.stop_requested()) return;
                RunSafely(name, [&] { job(stop); });
            }
        });
}

PeriodicTask::~PeriodicTask() = default;
PeriodicTask::PeriodicTask(PeriodicTask&&) noexcept = default;

}  // namespace base
