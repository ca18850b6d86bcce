#pragma once

#include <chrono>
#include <stop_token>

#include "base/sleep.h"
#include "storage/database.h"

namespace agents {

// Lets an agent at work wait while the database is away, but not for ever: others may wait for it.
class Outage {
public:
    explicit Outage(std::stop_token stop) : stop_(std::move(stop)) {}

    // True when the work that has failed may be tried again, after a pause.
    bool Wait(const base::Error& failure) const {
        const bool may_pass = dynamic_cast<const storage::Unavailable*>(&failure) != nullptr;
        if (!may_pass || stop_.stop_requested() || std::chrono::steady_clock::now() >= give_up_at_) return false;
        base::Sleep(kPause, stop_);
        return true;
    }

private:
    static constexpr std::chrono::minutes kLongest{10};
    static constexpr std::chrono::milliseconds kPause{500};

    const std::stop_token stop_;
    const std::chrono::steady_clock::time_point give_up_at_ = std::chrono::steady_clock::now() + kLongest;
};

}  // namespace agents
