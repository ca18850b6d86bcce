#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "base/steady_clock.h"

namespace runs {

// Calls back at given moments, on one thread of its own: callbacks must only dispatch work and not block.
class Timers {
public:
    Timers();
    ~Timers();  // drops what isn't due yet
    Timers(const Timers&) = delete;

    using Id = std::pair<base::SteadyTime, std::uint64_t>;
    Id At(base::SteadyTime moment, std::function<void()> call);
    // Does nothing for one that has fired.
    void Cancel(const Id& id);

private:
    void Run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<Id, std::function<void()>> calls_;
    std::uint64_t added_ = 0;
    bool ending_ = false;
    std::thread thread_;
};

}  // namespace runs
