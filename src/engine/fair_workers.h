#pragma once

#include <deque>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>

#include "base/workers.h"

namespace engine {

// Threads that projects take in turns. One fifth of them is only for projects that hold none: one whose nodes all wait
// for a silent service holds up no other.
class FairWorkers {
public:
    FairWorkers(std::string name, int max);
    ~FairWorkers() { Stop(); }

    void Post(const std::string& project, std::function<void()> job);
    // Waits for running jobs and drops queued ones.
    void Stop();

private:
    struct Project {
        std::deque<std::function<void()>> waiting;
        int atWork = 0;
    };

    void BeginJobs();
    void End(const std::string& project);

    const int reserved_;
    std::mutex mutex_;
    int free_;
    bool stopped_ = false;
    std::map<std::string, Project> projects_;
    std::list<std::string> turns_;  // the projects that wait, the next one first
    base::Workers workers_;
};

}  // namespace engine
