#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/workers.h"
#include "runs/live/timers.h"

namespace runs {

// Runs background jobs, at a given time or as soon as a thread is free. After `End` no job runs: the next process finds
// the remaining work in the database.
class Background {
public:
    ~Background() { End(); }

    // `call` runs on the timer thread, so it must only dispatch work and not block.
    Timers::Id At(base::SteadyTime moment, std::function<void()> call) {
        const std::lock_guard lock(mutex_);
        return ending_ ? Timers::Id() : timers_->At(moment, std::move(call));
    }
    void Cancel(const Timers::Id& timer) {
        const std::lock_guard lock(mutex_);
        if (!ending_) timers_->Cancel(timer);
    }
    void Later(std::function<void()> job) {
        const std::lock_guard lock(mutex_);
        if (!ending_) workers_->Post(std::move(job));
    }
    void End() {
        {
            const std::lock_guard lock(mutex_);
            ending_ = true;
        }
        timers_.reset();
        workers_.reset();
    }

private:
    std::mutex mutex_;
    bool ending_ = false;
    std::optional<Timers> timers_{std::in_place};
    std::optional<base::Workers> workers_{std::in_place, "runs", 8};
};

}  // namespace runs
