/*
 * Keeps broadcasts within one process: Publish and Subscribe go to the same Subscribers object,
 * which matches channels with callbacks, so there is no connection that could be lost.
 */
#include "state/broadcast.h"

#include "state/subscribers.h"

namespace state {
namespace {

class InMemory final : public Broadcast {
public:
    void Publish(const std::string& channel, const std::string& message) override {
        subscribers_.Tell(channel, message);
    }

    Subscription Subscribe(const std::string& channel, std::function<void(const std::string&)> heard,
                           std::function<void()> missed) override {
        return subscribers_.Add(channel, std::move(heard), std::move(missed));
    }

private:
    Subscribers subscribers_;
};

}  // namespace

std::unique_ptr<Broadcast> MemoryBroadcast() { return std::make_unique<InMemory>(); }

}  // namespace state
