#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>

namespace base {

// A thread pool for blocking functions. Starts with one thread and grows up to `max`, but only when all threads are
// busy and the oldest entry has waited a millisecond, or a tenth of that for the second thread; threads that stay idle
// end again. A job that throws is logged.
class Workers {
public:
    Workers(std::string name, int max);
    ~Workers();
    Workers(const Workers&) = delete;

    void Post(std::function<void()> job);
    // Waits for running jobs; drops queued jobs and those posted later. The destructor calls it, too.
    void Stop();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Runs `job` every `interval` until this object is destroyed, which waits for a running job. A job that throws is
// logged under `name`, and the next one still runs.
class PeriodicTask {
public:
    enum class FirstRun { AfterInterval, AtOnce };

    PeriodicTask(std::string name, std::chrono::milliseconds interval, std::function<void(std::stop_token)> job,
                 FirstRun first_run = FirstRun::AfterInterval);
    ~PeriodicTask();
    PeriodicTask(PeriodicTask&&) noexcept;

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace base
