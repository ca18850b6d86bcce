#pragma once

#include <functional>
#include <memory>
#include <string>

namespace state {

// Ends a subscription when it is destroyed, and waits for a call that is under way.
using Subscription = std::shared_ptr<void>;

// Hints to every process, this one included. One may get lost, so each must be backed by a database row and periodic
// polling.
class Broadcast {
public:
    virtual ~Broadcast() = default;

    // Never throws, and never waits for the network.
    virtual void Publish(const std::string& channel, const std::string& message) = 0;

    // Both callbacks run on any thread and must not block. `missed` says that messages may have been lost.
    [[nodiscard]] virtual Subscription Subscribe(const std::string& channel,
                                                 std::function<void(const std::string&)> heard,
                                                 std::function<void()> missed = {}) = 0;
};

std::unique_ptr<Broadcast> MemoryBroadcast();

}  // namespace state
