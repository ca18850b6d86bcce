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
    Ended::Why why = Ended::Why::Exited;  // or Stopped, or TimedOut: then there is nothing but a log
    Returned returned;
};

// Runs short scripts without starting a program for each: a pool of worker processes waits for them, with a fresh
// interpreter for every script. A worker that times out is killed, and replaced when needed.
class Interpreters {
public:
    Interpreters(Processes& processes, std::int64_t max_memory);
    ~Interpreters();

    // `interpreter` is the command that starts a worker; a worker is reused only for the same command, above all the
    // same user. Blocks until the script has returned.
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
    std::deque<std::unique_ptr<Worker>> idle_;  // most recently used first
    base::PeriodicTask tidying_;
};

}  // namespace scripts
