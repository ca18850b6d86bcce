/*
 * Keeps a queue of jobs for each project and passes them to the worker threads in rotation. Post
 * and End both call BeginJobs, since a new job or a freed thread may let one begin; `mutex_`
 * guards the queues and counts.
 */
#include "engine/fair_workers.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace engine {

// With 10 threads 2 are reserved; below 5, none.
FairWorkers::FairWorkers(std::string name, int max)
    : reserved_(std::max(max, 1) / 5), free_(std::max(max, 1)), workers_(std::move(name), max) {}

void FairWorkers::Post(const std::string& project, std::function<void()> job) {
    const std::lock_guard lock(mutex_);
    if (stopped_) return;
    auto& waiting = projects_[project].waiting;
    // Only a queue that was empty adds its project, so none stands in `turns_` twice.
    if (waiting.empty()) turns_.push_back(project);
    waiting.push_back(std::move(job));
    BeginJobs();
}

// The caller has locked the mutex.
void FairWorkers::BeginJobs() {
    while (free_ > 0 && !stopped_) {
        const auto next = std::ranges::find_if(
            turns_, [this](const std::string& project) { return free_ > reserved_ || projects_[project].atWork == 0; });
        if (next == turns_.end()) return;
        Project& project = projects_[*next];
        workers_.Post([this, name = *next, job = std::move(project.waiting.front())]() mutable {
            // Runs End even if the job throws, and after the job with its captures is destroyed.
            const std::shared_ptr<void> at_end(nullptr, [&](void*) { End(name); });
            std::exchange(job, nullptr)();
        });
        project.waiting.pop_front();
        ++project.atWork;
        --free_;
        if (project.waiting.empty()) turns_.erase(next);
        else turns_.splice(turns_.end(), turns_, next);
    }
}

void FairWorkers::End(const std::string& project) {
    const std::lock_guard lock(mutex_);
    ++free_;
    const auto ended = projects_.find(project);
    if (--ended->second.atWork == 0 && ended->second.waiting.empty()) projects_.erase(ended);
    BeginJobs();
}

void FairWorkers::Stop() {
    std::map<std::string, Project> dropped;
    {
        const std::lock_guard lock(mutex_);
        if (!std::exchange(stopped_, true))
            for (auto& [name, project] : projects_) dropped[name].waiting.swap(project.waiting);
    }
    // Called without the mutex, because running jobs need it in End.
    workers_.Stop();
}

}  // namespace engine
