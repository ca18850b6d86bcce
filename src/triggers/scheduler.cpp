/*
 * Runs jobs at their due times. One thread sleeps until the agenda's next moment and posts what
 * has come due to a pool of workers, so a slow job doesn't delay the clock. `mutex_` guards the
 * agenda, the jobs and the counters; `changed_` wakes both the thread and the destructor.
 */
#include "triggers/scheduler.h"

#include <pthread.h>

#include "base/log/log.h"

namespace triggers {
namespace {

constexpr int kMaxJobs = 32;

Moment Now() { return std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now()); }

}  // namespace

Scheduler::Scheduler() : workers_("schedules", kMaxJobs), thread_([this] { Run(); }) {}

Scheduler::~Scheduler() {
    std::unique_lock lock(mutex_);
    ending_ = true;
    changed_.notify_all();
    changed_.wait(lock, [this] { return running_ == 0; });
    // Run needs the mutex to leave its wait, so joining with it held would hang.
    lock.unlock();
    thread_.join();
}

void Scheduler::AddTask(const std::string& name, DueTimes times, Job job) {
    AddTask(name, std::move(times), std::move(job), Now());
}

void Scheduler::AddTask(const std::string& name, DueTimes times, Job job, Moment since) {
    const std::lock_guard lock(mutex_);
    // Starts what the old entry of this name still owes, before it is replaced.
    StartDue();
    agenda_.Add(name, std::move(times), since);
    jobs_[name] = std::make_shared<const Job>(std::move(job));
    // The new task may fall due before the moment for which Run is waiting.
    changed_.notify_all();
}

void Scheduler::DeleteTask(const std::string& name) {
    const std::lock_guard lock(mutex_);
    agenda_.Remove(name);
    jobs_.erase(name);
}

// Call with `mutex_` held. Jobs themselves run without it.
void Scheduler::StartDue() {
    while (const auto due = agenda_.Take(Now())) {
        ++running_;
        workers_.Post([this, job = jobs_.at(due->name), due = *due] {
            try {
                (*job)(due.moment);
            } catch (const std::exception& error) {
                base::log::Error("The task \"{}\" failed: {}", due.name, error.what());
            }
            const std::lock_guard lock(mutex_);
            if (--running_ == 0) changed_.notify_all();
        });
    }
}

void Scheduler::Run() {
    pthread_setname_np(pthread_self(), "scheduler");
    std::unique_lock lock(mutex_);
    while (!ending_) {
        StartDue();
        // By the wall clock, so that a machine that wakes from sleep goes on at once.
        if (const auto next = agenda_.Next()) changed_.wait_until(lock, *next);
        else changed_.wait(lock);
    }
}

}  // namespace triggers
