#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "state/broadcast.h"

namespace state {

// The subscribers of a Broadcast in this process. They are called on the thread that delivers the message.
class Subscribers {
public:
    Subscription Add(const std::string& channel, std::function<void(const std::string&)> heard,
                     std::function<void()> missed);

    void Tell(const std::string& channel, const std::string& message);
    void TellMissed(const std::string& channel);

private:
    struct Subscriber {
        std::mutex mutex;  // held during a call
        std::function<void(const std::string&)> heard;
        std::function<void()> missed;
    };

    std::vector<std::shared_ptr<Subscriber>> Of(const std::string& channel);

    std::mutex mutex_;
    std::multimap<std::string, std::shared_ptr<Subscriber>> subscribers_;
};

}  // namespace state
