#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include "state/redis/redis.h"

namespace state {

// Listens to channels on a connection and a thread of its own, and connects again when the link ends or stops
// responding.
class RedisListener {
public:
    using Heard = std::function<void(const std::string& channel, const std::string& message)>;
    // Called whenever listening to a channel begins, so also after each reconnect.
    using Began = std::function<void(const std::string& channel)>;

    RedisListener(Redis& redis, Heard heard, Began began);
    ~RedisListener();

    // Returns when the server has confirmed the subscription, or is unreachable. There is no unsubscribing: channels
    // are few.
    void Listen(const std::string& channel);

private:
    void Run(const std::stop_token& stop);
    void Receive(RedisConnection& connection, const std::stop_token& stop);
    void SubscribeToNew(RedisConnection& connection, std::set<std::string>& subscribed);
    void Handle(const RedisReply& reply);
    void Wake() const;

    Redis& redis_;
    const Heard heard_;
    const Began began_;
    const int wake_;  // an eventfd
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<std::string> wanted_;
    std::set<std::string> confirmed_;
    std::jthread thread_;
};

}  // namespace state
