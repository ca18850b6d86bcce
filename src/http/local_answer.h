#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

#include "http/server.h"

namespace http {

// Receives the answer to a request that was made within this process.
class LocalAnswer final : public Answer::Receiver, public std::enable_shared_from_this<LocalAnswer> {
public:
    using Clock = std::chrono::steady_clock;

    // Blocks until the answer is complete, and returns it with all its bytes in `body`. Nothing when it takes too long,
    // is too large, or `stop` is requested; whoever still answers then learns that the caller has gone.
    std::optional<Response> Wait(Clock::time_point deadline, const std::stop_token& stop);

    void Send(Response response) override;
    std::unique_ptr<Stream> Begin(Response head) override;
    bool HasLeft() const override;
    void Release() noexcept override;

private:
    class Body;

    bool Claim(Response response, bool is_complete);
    bool Add(std::string_view piece);
    void End();
    void Leave();

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::optional<Response> response_;
    bool is_complete_ = false;
    bool has_left_ = false;
    std::function<void()> when_gone_;
};

}  // namespace http
