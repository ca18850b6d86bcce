#pragma once

#include <atomic>
#include <functional>
#include <stop_token>

#include "base/json/json.h"
#include "base/workers.h"

namespace accounts {
class MembersAtWork;
}

namespace api {

class Reply;
struct Caller;

// Runs code for people who try it out and wait for the result. It is stopped when they leave, or are shut out.
class Trials {
public:
    explicit Trials(accounts::MembersAtWork& at_work) : at_work_(at_work) {}

    // Answers with what `work` returns, or with the Error that it throws. Throws Error when too many are running.
    void Run(const Caller& caller, const Reply& reply, std::function<json::Value(const std::stop_token& gone)> work);

private:
    static constexpr int kMax = 16;  // at once; further ones are refused

    accounts::MembersAtWork& at_work_;
    std::atomic<int> running_ = 0;
    base::Workers workers_{"trials", kMax};
};

}  // namespace api
