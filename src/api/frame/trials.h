#pragma once

#include <atomic>
#include <functional>
#include <stop_token>
#include <string>

#include "base/workers.h"

namespace api {

class Reply;

// Runs code that people try out: a few at once, and each only for as long as its client waits.
class Trials {
public:
    // `run` works on a thread of its own and returns the response's body. Throws Error when too many are running.
    void Run(const Reply& reply, std::function<std::string(const std::stop_token&)> run);

private:
    static constexpr int kMax = 16;

    std::atomic<int> running_ = 0;
    base::Workers workers_{"trial", kMax};
};

}  // namespace api
