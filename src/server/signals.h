#pragma once

#include <chrono>

namespace server {

// The signals that ask the process to end. Make it before the first thread starts: it blocks them for all threads.
// A hang-up that was ignored at the start (nohup) stays ignored.
class EndSignals {
public:
    EndSignals();

    // Waits for the first one and returns its name.
    const char* Wait() const;
    // From now on the process ends with code 0 at the next one, and at the latest after `limit`.
    void LimitTheEnd(std::chrono::seconds limit) const;

private:
    unsigned long long set_ = 0;
};

}  // namespace server
