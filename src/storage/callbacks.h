#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/log/log.h"
#include "base/workers.h"

namespace storage {

// Runs the parts of `WriteLater` that need a thread, and lets a database wait for all of them before it ends.
class Callbacks {
public:
    explicit Callbacks(int max) : workers_("storage", max) {}

    // Announces one job, which Post will bring now or later.
    void Expect() {
        const std::lock_guard lock(mutex_);
        ++expected_;
    }

    // `job` does what was announced so many times.
    void Post(std::function<void()> job, std::size_t announced = 1) {
        workers_.Post([this, job = std::move(job), announced] {
            const Over over{*this, announced};
            job();
        });
    }

    // The same on the caller's thread.
    void Run(const std::function<void()>& job) {
        const Over over{*this, 1};
        try {
            job();
        } catch (const std::exception& error) {
            base::log::Error("storage: {}", error.what());
        }
    }

    void Finish() {
        std::unique_lock lock(mutex_);
        all_over_.wait(lock, [this] { return expected_ == 0; });
    }

private:
    // Counts also a job that throws.
    struct Over {
        ~Over() {
            const std::lock_guard lock(callbacks.mutex_);
            if ((callbacks.expected_ -= announced) == 0) callbacks.all_over_.notify_all();
        }
        Callbacks& callbacks;
        std::size_t announced;
    };

    std::mutex mutex_;
    std::condition_variable all_over_;
    std::size_t expected_ = 0;
    base::Workers workers_;
};

}  // namespace storage
