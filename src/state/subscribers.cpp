/*
 * Passes each message on to the callbacks registered for its channel. The map and each subscriber
 * have separate locks: Tell and TellMissed copy the channel's subscribers under the first and call
 * them under the second, so a slow callback doesn't hold up the map. Ending a subscription first
 * waits for a running call, then drops the entry.
 */
#include "state/subscribers.h"

#include "base/log/log.h"

namespace state {
namespace {

// One subscriber's failure reaches neither the publisher nor the other subscribers.
template <class Function, class... Arguments>
void CallSafely(const std::string& channel, const Function& function, const Arguments&... arguments) {
    try {
        // Empty once the subscription has ended.
        if (function) function(arguments...);
    } catch (const std::exception& error) {
        base::log::Error("A subscriber of {} failed: {}", channel, error.what());
    }
}

}  // namespace

Subscription Subscribers::Add(const std::string& channel, std::function<void(const std::string&)> heard,
                              std::function<void()> missed) {
    const auto subscriber = std::make_shared<Subscriber>();
    subscriber->heard = std::move(heard);
    subscriber->missed = std::move(missed);
    const std::lock_guard lock(mutex_);
    const auto place = subscribers_.emplace(channel, subscriber);
    return {nullptr, [this, place, subscriber](void*) {
                {
                    // Waits for a call that is under way. A Tell that copied the list earlier then
                    // finds empty functions and skips them.
                    const std::lock_guard calls(subscriber->mutex);
                    subscriber->heard = nullptr;
                    subscriber->missed = nullptr;
                }
                const std::lock_guard all(mutex_);
                // Other entries may have come and gone since; that leaves a multimap's iterator
                // valid.
                subscribers_.erase(place);
            }};
}

void Subscribers::Tell(const std::string& channel, const std::string& message) {
    for (const auto& subscriber : Of(channel)) {
        const std::lock_guard lock(subscriber->mutex);
        CallSafely(channel, subscriber->heard, message);
    }
}

void Subscribers::TellMissed(const std::string& channel) {
    for (const auto& subscriber : Of(channel)) {
        const std::lock_guard lock(subscriber->mutex);
        CallSafely(channel, subscriber->missed);
    }
}

std::vector<std::shared_ptr<Subscribers::Subscriber>> Subscribers::Of(const std::string& channel) {
    const std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<Subscriber>> subscribers;
    for (auto [place, end] = subscribers_.equal_range(channel); place != end; ++place)
        subscribers.push_back(place->second);
    return subscribers;
}

}  // namespace state
