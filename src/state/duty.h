#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <thread>

namespace state {

class Locks;

// Work that one process of the installation does at a time, for as long as it can: a poller, a bot's connection, a
// clean-up loop. `job` runs on a thread of its own under the lock `name`, and must return soon after its token says
// stop. The other processes try each second; so does this one after the job has returned or thrown.
class Duty {
public:
    Duty(Locks& locks, std::string name, std::function<void(std::stop_token)> job);
    // For a job that returns: it runs when the duty is taken over, and again `interval` after each end or failure.
    Duty(Locks& locks, const std::string& name, std::chrono::milliseconds interval,
         std::function<void(std::stop_token)> job);

    // Lets several of them end at the same time. The destructor asks for it, too, and waits.
    void RequestStop() { thread_.request_stop(); }

private:
    std::jthread thread_;
};

}  // namespace state
