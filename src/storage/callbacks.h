#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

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

    void Post(std::function<void()> job) {
        workers_.Post([this, job = std::move(job)] {
            const Over over(*this);
            job();
        });
    }

    void Finish() {
        std::unique_lock lock(mutex_);
        all_over_.wait(lock, [this] { return expected_ == 0; });
    }

private:
    // Counts also a job that throws.
    struct Over {
        explicit Over(Callbacks& callbacks) : callbacks(callbacks) {}
        ~Over() {
            const std::lock_guard lock(callbacks.mutex_);
            if (--callbacks.expected_ == 0) callbacks.all_over_.notify_all();
        }
        Over(const Over&) = delete;
        Callbacks& callbacks;
    };

    std::mutex mutex_;
    std::condition_variable all_over_;
    std::size_t expected_ = 0;
    base::Workers workers_;
};

}  // namespace storage
