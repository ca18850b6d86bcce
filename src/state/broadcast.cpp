#include "state/broadcast.h"

#include <map>
#include <mutex>
#include <vector>

namespace state {
namespace {

class InMemory final : public Broadcast {
public:
    void Publish(const std::string& channel, const std::string& message) override {
        std::vector<std::shared_ptr<Subscriber>> subscribers;
        {
            const std::lock_guard lock(mutex_);
            for (auto [place, end] = subscribers_.equal_range(channel); place != end; ++place)
                subscribers.push_back(place->second);
        }
        for (const auto& subscriber : subscribers) {
            const std::lock_guard lock(subscriber->mutex);
            if (subscriber->heard) subscriber->heard(message);
        }
    }

    Subscription Subscribe(const std::string& channel, std::function<void(const std::string&)> heard,
                           std::function<void()>) override {
        const auto subscriber = std::make_shared<Subscriber>();
        subscriber->heard = std::move(heard);
        const std::lock_guard lock(mutex_);
        const auto place = subscribers_.emplace(channel, subscriber);
        return {nullptr, [this, place, subscriber](void*) {
                    {
                        const std::lock_guard calls(subscriber->mutex);
                        subscriber->heard = nullptr;
                    }
                    const std::lock_guard all(mutex_);
                    subscribers_.erase(place);
                }};
    }

private:
    struct Subscriber {
        std::mutex mutex;
        std::function<void(const std::string&)> heard;
    };

    std::mutex mutex_;
    std::multimap<std::string, std::shared_ptr<Subscriber>> subscribers_;
};

}  // namespace

std::unique_ptr<Broadcast> MemoryBroadcast() { return std::make_unique<InMemory>(); }

}  // namespace state
