#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <stop_token>

#include "base/workers.h"
#include "scripts/interpreters/job.h"
#include "scripts/processes/processes.h"

namespace scripts {

struct Evaluated {
    Ended::Why why = Ended::Why::Exited;  // or Stopped, or TimedOut: then nothing was returned
    Returned returned;
};

// Runs short scripts without starting a program for each: copies of this one wait for them, each with a fresh
// interpreter for every script. One that overruns is killed, and another takes its place when it is needed.
class Interpreters {
public:
    Interpreters(Processes& processes, std::int64_t max_memory);
    ~Interpreters();

    // `interpreter` starts one in its role; it serves only those who would have started it the same way, under the same
    // user above all. Blocks until the script has returned.
    Evaluated Run(const Command& interpreter, Job job, std::chrono::steady_clock::time_point deadline,
                  const std::stop_token& stop);

private:
    struct Worker;

    std::unique_ptr<Worker> Take(const Command& interpreter);
    void GiveBack(std::unique_ptr<Worker> worker);
    void EndNeedless();

    Processes& processes_;
    const std::int64_t max_memory_;
    std::mutex mutex_;
    std::deque<std::unique_ptr<Worker>> idle_;  // the last to have worked first
    base::PeriodicTask tidying_;
};

}  // namespace scripts
