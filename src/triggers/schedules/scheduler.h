#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/workers.h"
#include "triggers/schedules/agenda.h"

namespace triggers {

// The clock of this process: runs named tasks at their due times, and sleeps in between.
class Scheduler {
public:
    using Job = std::function<void(Moment due)>;

    Scheduler();
    // Starts no new jobs, and waits for those that were already started.
    ~Scheduler();
    Scheduler(const Scheduler&) = delete;

    // Replaces a task of this name, whose due times that have come still count. Those of the new one count from `since`
    // on. Each job runs on a thread of its own; one that throws is logged.
    void AddTask(const std::string& name, DueTimes times, Job job, Moment since);
    void AddTask(const std::string& name, DueTimes times, Job job);  // from now on
    void DeleteTask(const std::string& name);

private:
    void Run();
    void StartDue();

    std::mutex mutex_;
    std::condition_variable changed_;
    Agenda agenda_;
    std::map<std::string, std::shared_ptr<const Job>> jobs_;
    std::size_t running_ = 0;
    bool ending_ = false;
    base::Workers workers_;
    std::thread thread_;
};

}  // namespace triggers
