/*
 * Keeps subscriptions to Redis channels alive on one background thread. Listen adds a channel to
 * wanted_ and wakes the thread through the eventfd, and the thread subscribes and reports the
 * server's confirmation through confirmed_ and changed_. Run makes a new connection after each
 * failure, and Receive then subscribes to everything in wanted_ again. mutex_ guards both sets,
 * and the callbacks run on the thread without it.
 */
#include "state/redis/redis_listener.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <utility>

#include "state/unavailable.h"

namespace state {
namespace {

// After this long without a byte the server gets a PING, and as long again to answer it.
constexpr std::chrono::milliseconds kMaxSilence = RedisConnection::kTimeout;
constexpr std::chrono::milliseconds kReconnectPause(200);

int MakeEvent() {
    const int event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (event < 0) base::ThrowInternal("too many open files");
    return event;
}

}  // namespace

// thread_ is the last member, so Run starts when the others are ready.
RedisListener::RedisListener(Redis& redis, Heard heard, Began began)
    : redis_(redis),
      heard_(std::move(heard)),
      began_(std::move(began)),
      wake_(MakeEvent()),
      thread_([this](const std::stop_token& stop) { Run(stop); }) {}

RedisListener::~RedisListener() {
    thread_.request_stop();
    // The stop is requested before the wake, so that the woken thread sees it and doesn't go back
    // to polling. wake_ is closed after the join because the thread polls it until then.
    Wake();
    thread_.join();
    close(wake_);
}

void RedisListener::Listen(const std::string& channel) {
    std::unique_lock lock(mutex_);
    if (wanted_.insert(channel).second) Wake();
    // An outage or a slow server ends the wait without a confirmation. The channel stays in
    // wanted_, so the thread still subscribes to it later.
    changed_.wait_for(lock, RedisConnection::kTimeout, [&] { return confirmed_.contains(channel) || redis_.IsAway(); });
}

void RedisListener::Run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        try {
            RedisConnection connection(redis_.Address());
            Receive(connection, stop);
        } catch (const Unavailable&) {
            std::unique_lock lock(mutex_);
            // Subscriptions end with their connection, so until the next one confirms them, Listen
            // has to wait again.
            confirmed_.clear();
            changed_.wait_for(lock, stop, kReconnectPause, [] { return false; });
        }
    }
}

void RedisListener::Receive(RedisConnection& connection, const std::stop_token& stop) {
    std::set<std::string> subscribed;
    bool awaits_pong = false;
    SubscribeToNew(connection, subscribed);
    while (!stop.stop_requested()) {
        pollfd files[] = {{.fd = connection.Socket(), .events = POLLIN}, {.fd = wake_, .events = POLLIN}};
        if (poll(files, std::size(files), kMaxSilence.count()) == 0) {
            // After 1 s without an event a PING goes out, and if another 1 s passes the same way,
            // the link is given up. Any input clears the flag, not just the answer to the PING.
            if (std::exchange(awaits_pong, true)) throw Unavailable("redis: the server is silent");
            connection.Append({"PING"});
            connection.Flush();
        }
        if (files[0].revents) {
            awaits_pong = false;
            for (const RedisReply& reply : connection.ReceiveArrived()) Handle(reply);
        }
        // Reading resets the eventfd, so several wakes may merge into one. Nothing is lost, as
        // SubscribeToNew goes through all of wanted_.
        if (eventfd_t count = 0; files[1].revents && eventfd_read(wake_, &count) == 0)
            SubscribeToNew(connection, subscribed);
    }
}

void RedisListener::SubscribeToNew(RedisConnection& connection, std::set<std::string>& subscribed) {
    {
        const std::lock_guard lock(mutex_);
        // Append only buffers, so the lock isn't held during network writes. `subscribed` belongs
        // to this connection and keeps a channel from being subscribed to twice.
        for (const std::string& channel : wanted_)
            if (subscribed.insert(channel).second) connection.Append({"SUBSCRIBE", channel});
    }
    connection.Flush();
}

void RedisListener::Handle(const RedisReply& reply) {
    // Messages and confirmations have three elements. The answer to a PING has two, or none while
    // nothing is subscribed to, and is dropped here.
    if (reply.elements.size() != 3) return;
    const auto& kind = reply.elements[0].text;
    const std::string channel = reply.elements[1].text.value_or("");
    if (kind == "message") return heard_(channel, reply.elements[2].text.value_or(""));
    // began_ runs before the confirmation, so when Listen sees the channel confirmed, the callback
    // has already returned.
    began_(channel);
    const std::lock_guard lock(mutex_);
    confirmed_.insert(channel);
    changed_.notify_all();
}

void RedisListener::Wake() const { eventfd_write(wake_, 1); }

}  // namespace state
