/*
 * One thread waits for the next due time on the agenda and posts the jobs to workers, so that a
 * long job doesn't hold up the clock. `mutex_` guards the agenda, the jobs and the count of
 * running ones; `changed_` wakes the thread as well as the destructor.
 */
#include "triggers/schedules/scheduler.h"

#include <pthread.h>

#include <algorithm>

#include "base/log/log.h"

namespace triggers {

using namespace std::chrono_literals;

namespace {

constexpr int kMaxJobs = 32;

Moment Now() { return std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now()); }

}  // namespace

Scheduler::Scheduler() : workers_("schedules", kMaxJobs), thread_([this] { Run(); }) {}

Scheduler::~Scheduler() {
    std::unique_lock lock(mutex_);
    ending_ = true;
    changed_.notify_all();
    // Posted jobs still use this object, so it waits for the last one.
    changed_.wait(lock, [this] { return running_ == 0; });
    // Run needs the mutex to see `ending_`, so joining with it held would hang.
    lock.unlock();
    thread_.join();
}

void Scheduler::AddTask(const std::string& name, DueTimes times, Job job) {
    AddTask(name, std::move(times), std::move(job), Now());
}

void Scheduler::AddTask(const std::string& name, DueTimes times, Job job, Moment since) {
    const std::lock_guard lock(mutex_);
    // What is already due starts with the old job before a new one takes its name.
    StartDue();
    agenda_.Add(name, std::move(times), since);
    jobs_[name] = std::make_shared<const Job>(std::move(job));
    changed_.notify_all();
}

void Scheduler::DeleteTask(const std::string& name) {
    const std::lock_guard lock(mutex_);
    agenda_.Remove(name);
    jobs_.erase(name);
}

void Scheduler::StartDue() {
    while (const auto due = agenda_.Take(Now())) {
        ++running_;
        // The closure shares the job, so DeleteTask can't destroy it while it runs.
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
        // Not until then at once: the machine may sleep or its clock be set meanwhile, also backwards.
        if (const auto next = agenda_.Next())
            changed_.wait_for(lock, std::min<std::chrono::nanoseconds>(*next - std::chrono::system_clock::now(), 1s));
        else changed_.wait(lock);
    }
}

}  // namespace triggers
