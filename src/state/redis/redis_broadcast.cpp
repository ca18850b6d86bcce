/*
 * Delivers messages to the subscribers in this process and, by Redis PUBLISH, to those in others.
 * Publish queues a message in unsent_ and tells the local subscribers directly, while the sender_
 * thread sends the queue in batches. The listener_ thread passes what arrives to Hear, which drops
 * this process's own messages by their mark. When messages can't be sent, just their channels are
 * kept in lost_ and announced once sending works again. mutex_ guards unsent_ and lost_.
 */
#include "state/redis/redis_broadcast.h"

#include <utility>

#include "base/crypto/crypto.h"
#include "state/redis/redis_listener.h"
#include "state/subscribers.h"
#include "state/unavailable.h"

namespace state {
namespace {

// Its messages name a channel on which the sender has lost some.
constexpr const char* kLostChannel = "broadcast_lost";
// Each message begins with its sender's mark, by which the sender knows that it has already delivered it locally.
constexpr std::size_t kMarkLength = 16;
constexpr std::size_t kMaxUnsent = 100'000;
constexpr std::chrono::milliseconds kRetryPause(200);

class OverRedis final : public Broadcast {
public:
    explicit OverRedis(Redis& redis) : redis_(redis) { listener_.Listen(kLostChannel); }

    void Publish(const std::string& channel, const std::string& message) override {
        {
            const std::lock_guard lock(mutex_);
            // A full queue drops the message but remembers its channel, so memory stays bounded in
            // a long outage and the other processes still learn of the gap.
            if (unsent_.size() < kMaxUnsent) unsent_.push_back({"PUBLISH", channel, mark_ + message});
            else lost_.insert(channel);
        }
        has_unsent_.notify_one();
        // mutex_ is released by now, so a subscriber that publishes from its callback doesn't
        // deadlock on it.
        subscribers_.Tell(channel, message);
    }

    Subscription Subscribe(const std::string& channel, std::function<void(const std::string&)> heard,
                           std::function<void()> missed) override {
        // Listening comes first: once it is confirmed, the `missed` that its start sets off has
        // already gone out, and the new subscriber isn't told of a gap it never had.
        listener_.Listen(channel);
        return subscribers_.Add(channel, std::move(heard), std::move(missed));
    }

private:
    void Hear(const std::string& channel, const std::string& marked) {
        if (marked.size() < kMarkLength || marked.starts_with(mark_)) return;
        const std::string message = marked.substr(kMarkLength);
        if (channel == kLostChannel) subscribers_.TellMissed(message);
        else subscribers_.Tell(channel, message);
    }

    // Unsent messages are still flushed at the stop: a process's last messages tell the others to take over.
    void Send(const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        for (bool is_last = false; !is_last;) {
            has_unsent_.wait(lock, stop, [&] { return !unsent_.empty() || !lost_.empty(); });
            is_last = stop.stop_requested();
            // Both containers are emptied under the lock and sent without it, so Publish doesn't
            // wait for the network.
            std::vector<RedisCommand> batch = std::exchange(unsent_, {});
            for (const std::string& channel : std::exchange(lost_, {}))
                batch.push_back({"PUBLISH", kLostChannel, mark_ + channel});
            lock.unlock();
            const bool is_sent = batch.empty() || TrySend(batch);
            lock.lock();
            if (is_sent) continue;
            // Part of a failed batch may have arrived, so it isn't sent again; all its channels
            // count as lost. A notice {"PUBLISH", "broadcast_lost", mark + "news"} goes back as
            // "news", without the mark, which the next batch adds anew.
            for (const RedisCommand& command : batch)
                lost_.insert(command[1] == kLostChannel ? command[2].substr(kMarkLength) : command[1]);
            // The predicate is never true, so this is a plain pause that a stop cuts short.
            has_unsent_.wait_for(lock, stop, kRetryPause, [] { return false; });
        }
    }

    bool TrySend(const std::vector<RedisCommand>& batch) {
        try {
            redis_.Pipeline(batch);
            return true;
        } catch (const Unavailable&) {
            return false;
        }
    }

    Redis& redis_;
    const std::string mark_ = base::RandomHex(kMarkLength / 2);
    Subscribers subscribers_;
    std::mutex mutex_;
    std::condition_variable_any has_unsent_;
    std::vector<RedisCommand> unsent_;
    std::set<std::string> lost_;  // channels
    // The two members with threads come last, so they start after everything those threads use and
    // end before it is destroyed.
    RedisListener listener_{redis_,
                            [this](const std::string& channel, const std::string& marked) { Hear(channel, marked); },
                            [this](const std::string& channel) { subscribers_.TellMissed(channel); }};
    std::jthread sender_{[this](const std::stop_token& stop) { Send(stop); }};
};

}  // namespace

std::unique_ptr<Broadcast> RedisBroadcast(Redis& redis) { return std::make_unique<OverRedis>(redis); }

}  // namespace state
