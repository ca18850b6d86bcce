#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>

#include "config/settings.h"

namespace accounts {

// The stored form of passwords: "scrypt$<log2 of the cost>$<salt>$<key>", over the setting Salt and the password. Older
// accounts have an MD5 of the two instead.
//
// Each call takes tens of milliseconds and 16 MB, so don't call inside a transaction. Only a few run at once; when too
// many are queued, further calls throw Error (tooManyRequest). Anybody can make strangers' calls, from countless
// addresses: they have a queue of their own, and wait until the other one is empty.
class Passwords {
public:
    enum class Queue { Known, Strangers };

    explicit Passwords(const config::CmdFlag& flag) : flag_(flag) {}

    // With a new salt each time.
    std::string Hash(std::string_view password, Queue queue = Queue::Known);
    // Takes equally long whatever `digest` is. An empty one matches nothing.
    bool Verify(std::string_view password, std::string_view digest, Queue queue = Queue::Known);
    // Whether `digest` is weaker than what `Hash` produces now, and so should be replaced.
    static bool IsOutdated(std::string_view digest);

private:
    struct Waiting {
        int count = 0;
        std::condition_variable next;
    };

    std::string Derive(std::string_view password, std::string_view salt, int log_cost, Queue queue);
    void WaitForTurn(Queue queue);
    void EndTurn();
    void WakeNext();

    const config::CmdFlag& flag_;
    std::mutex mutex_;
    int working_ = 0;
    Waiting known_;
    Waiting strangers_;
};

}  // namespace accounts
