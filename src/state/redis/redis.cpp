/*
 * Sends commands to a Redis server over a pool of connections, with no lock held while waiting for
 * the network. Pipeline takes a connection out of idle_, so that one thread has it to itself, and
 * puts it back only after reading all the replies. A lost link sets is_unreachable_, which makes
 * later calls throw until Reconnect, run by the periodic task, has got an answer on a fresh
 * connection. mutex_ guards idle_ and cause_.
 */
#include "state/redis/redis.h"

#include <csignal>
#include <utility>

#include "base/log/log.h"
#include "state/unavailable.h"

namespace state {
namespace {

constexpr std::size_t kMaxIdle = 64;
constexpr std::chrono::milliseconds kReconnectInterval(200);

}  // namespace

Redis::Redis(RedisAddress address)
    : address_(std::move(address)),
      reconnect_("reconnect to Redis", kReconnectInterval, [this](std::stop_token) { Reconnect(); }) {
    // hiredis writes to its sockets without MSG_NOSIGNAL.
    std::signal(SIGPIPE, SIG_IGN);
    // This uses a connection of its own, so a failure leaves the constructor as an exception and
    // doesn't become an outage to wait out.
    RedisConnection(address_).Call({"PING"});
}

RedisReply Redis::Call(const RedisCommand& command) { return std::move(Pipeline({&command, 1}).front()); }

std::vector<RedisReply> Redis::Pipeline(std::span<const RedisCommand> commands) {
    if (is_unreachable_) throw Unavailable("redis: the server is away");
    std::unique_ptr<RedisConnection> connection;
    try {
        connection = Take();
        for (const RedisCommand& command : commands) connection->Append(command);
        // When a reply is a refusal, Receive throws with the later replies still unread. The
        // connection is then destroyed, or the next caller would take those replies for its own.
        std::vector<RedisReply> replies;
        while (replies.size() < commands.size()) replies.push_back(connection->Receive());
        Give(std::move(connection));
        return replies;
    } catch (const Unavailable& error) {
        // A server that refuses one command may well serve the others.
        if (!connection || connection->IsBroken()) MarkUnreachable(error.Cause());
        throw;
    }
}

std::unique_ptr<RedisConnection> Redis::Take() {
    for (;;) {
        std::unique_ptr<RedisConnection> connection;
        {
            const std::lock_guard lock(mutex_);
            if (idle_.empty()) break;
            connection = std::move(idle_.back());
            idle_.pop_back();
        }
        if (!connection->IsReadable()) return connection;
    }
    return std::make_unique<RedisConnection>(address_);
}

void Redis::Give(std::unique_ptr<RedisConnection> connection) {
    const std::lock_guard lock(mutex_);
    if (idle_.size() < kMaxIdle) idle_.push_back(std::move(connection));
}

void Redis::MarkUnreachable(const std::string& cause) {
    const std::lock_guard lock(mutex_);
    idle_.clear();
    // Many threads may fail at once, and the exchange lets just the first of them log.
    if (is_unreachable_.exchange(true)) return;
    cause_ = cause;
    base::log::Error("Redis is away: {}", cause);
}

void Redis::Reconnect() {
    if (!is_unreachable_) return;
    try {
        RedisConnection(address_).Call({"PING"});
    } catch (const Unavailable& error) {
        // How the last connection was lost doesn't tell why there is no new one.
        const std::lock_guard lock(mutex_);
        // The check repeats every 200 ms during an outage, so a line is logged only when the cause
        // has changed.
        if (error.Cause() != std::exchange(cause_, error.Cause())) base::log::Error("Redis is away: {}", cause_);
        return;
    }
    is_unreachable_ = false;
    base::log::Info("Redis is back");
}

}  // namespace state
