/*
 * Hands queued messages to a callback on a thread of its own. Add appends, and Run removes the
 * front message once the callback has returned or the last tries are over, so a failing one holds
 * up those behind it.
 */
#include "chat/wecom_aibot/received_messages.h"

#include <optional>

#include "base/error.h"
#include "base/log/log.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::size_t kMaxWaiting = 1000;
constexpr auto kPause = 1s;
constexpr auto kLastTries = 30s;

}  // namespace

ReceivedMessages::ReceivedMessages(std::function<void(const ChatMessage&)> receive, std::stop_token stop)
    : receive_(std::move(receive)), stop_(std::move(stop)), thread_([this](const std::stop_token& end) { Run(end); }) {}

void ReceivedMessages::Add(ChatMessage message) {
    const std::lock_guard lock(mutex_);
    if (messages_.size() >= kMaxWaiting) base::ThrowInternal("too many messages wait to be stored");
    messages_.push_back(std::move(message));
    changed_.notify_one();
}

void ReceivedMessages::Run(const std::stop_token& end) {
    std::optional<Clock::time_point> last_try;
    std::unique_lock lock(mutex_);
    // On a stop request this still returns true while messages are left, so the destructor of
    // thread_ lets the queue run empty.
    while (changed_.wait(lock, end, [this] { return !messages_.empty(); })) {
        // The reference outlives the unlock: push_back on a deque moves no element, and nobody
        // else removes one.
        const ChatMessage& message = messages_.front();
        lock.unlock();
        // Set once: when these 30 s are over, each message left gets one try.
        if (!last_try && stop_.stop_requested()) last_try = Clock::now() + kLastTries;
        bool is_done = true;
        try {
            receive_(message);
        } catch (const std::exception& error) {
            is_done = last_try && Clock::now() > *last_try;
            base::log::Error("the message {} can't be stored{}: {}", message.id, is_done ? " and is lost" : " yet",
                             error.what());
        }
        if (!is_done) std::this_thread::sleep_for(kPause);
        lock.lock();
        if (is_done) messages_.pop_front();
    }
}

}  // namespace chat
