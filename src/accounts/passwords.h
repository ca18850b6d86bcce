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
// many are queued, further calls throw Error (tooManyRequest).
class Passwords {
public:
    explicit Passwords(const config::CmdFlag& flag) : flag_(flag) {}

    // With a new salt each time.
    std::string Hash(std::string_view password);
    // Takes equally long whatever `digest` is. An empty one matches nothing.
    bool Verify(std::string_view password, std::string_view digest);
    // Whether `digest` is weaker than what `Hash` produces now, and so should be replaced.
    static bool IsOutdated(std::string_view digest);

private:
    std::string Derive(std::string_view password, std::string_view salt, int log_cost);

    const config::CmdFlag& flag_;
    std::mutex mutex_;
    std::condition_variable finished_;
    int working_ = 0;
    int waiting_ = 0;
};

}  // namespace accounts
