#pragma once

#include <chrono>
#include <functional>

namespace server {

// The signals that ask the process to end. Make it before the first thread starts: it blocks them for all threads.
// A hang-up that was ignored at the start (nohup) stays ignored.
class EndSignals {
public:
    EndSignals();

    // Waits for the first one and returns its name.
    const char* Wait() const;
    // From now on the process ends with code 0 at the next one. After `limit` it does `at_limit`, and ends, too.
    void LimitTheEnd(std::chrono::seconds limit, std::function<void()> at_limit) const;

private:
    unsigned long long set_ = 0;
};

}  // namespace server
