#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "base/time.h"

namespace runs {

// Calls back at given moments, on one thread of its own: what is due only hands work on.
class Timers {
public:
    Timers();
    ~Timers();  // drops what isn't due yet
    Timers(const Timers&) = delete;

    void At(base::Time moment, std::function<void()> call);

private:
    void Run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::multimap<base::Time, std::function<void()>> calls_;
    bool ending_ = false;
    std::thread thread_;
};

}  // namespace runs
