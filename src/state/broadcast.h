#pragma once

#include <functional>
#include <memory>
#include <string>

namespace state {

// Ends a subscription when it dies, and waits for a call that is under way.
using Subscription = std::shared_ptr<void>;

// Hints to every process, this one included. One may get lost, so a row and a periodic look always stand beside it.
class Broadcast {
public:
    virtual ~Broadcast() = default;

    // Never throws, and never waits for the network.
    virtual void Publish(const std::string& channel, const std::string& message) = 0;

    // Both calls come on any thread and only hand work on. `missed` says that messages may have been lost.
    [[nodiscard]] virtual Subscription Subscribe(const std::string& channel,
                                                 std::function<void(const std::string&)> heard,
                                                 std::function<void()> missed = {}) = 0;
};

std::unique_ptr<Broadcast> MemoryBroadcast();

}  // namespace state
