#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string_view>
#include <vector>

#include "scripts/job.h"
#include "scripts/processes.h"

namespace scripts {

enum class Embedded { Lua, JavaScript };

struct Evaluated {
    Ended::Why why = Ended::Why::Exited;  // or Stopped, or TimedOut: then nothing was returned
    Returned returned;
};

// Runs short scripts without starting a program for each: a few copies of this one wait for them, each with a fresh
// interpreter for every script. One that overruns is killed, and another takes its place when it is needed.
class Interpreters {
public:
    Interpreters(Processes& processes, std::int64_t most_memory);
    ~Interpreters();

    // Blocks until the script has returned.
    Evaluated Run(Embedded language, Job job, std::chrono::steady_clock::time_point deadline,
                  const std::stop_token& stop);

private:
    struct Worker;

    std::unique_ptr<Worker> Take(Embedded language);
    void GiveBack(std::unique_ptr<Worker> worker);

    Processes& processes_;
    const std::int64_t most_memory_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Worker>> idle_;
};

}  // namespace scripts
