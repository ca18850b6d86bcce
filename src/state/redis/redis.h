#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "base/workers.h"
#include "state/redis/redis_connection.h"

namespace state {

// A Redis server, for any number of threads. A call that fails throws Unavailable and is not repeated. After that,
// calls fail at once until a background check has reached the server again, so that callers don't each wait for the
// timeout.
class Redis {
public:
    // Throws Unavailable when the server is out of reach or refuses the password.
    explicit Redis(RedisAddress address);

    RedisReply Call(const RedisCommand& command);
    // One round trip for all of them. They are no transaction.
    std::vector<RedisReply> Pipeline(std::span<const RedisCommand> commands);

    bool IsAway() const { return is_unreachable_; }
    const RedisAddress& Address() const { return address_; }

private:
    std::unique_ptr<RedisConnection> Take();
    void Give(std::unique_ptr<RedisConnection> connection);
    void MarkUnreachable(const std::string& cause);
    void Reconnect();

    const RedisAddress address_;
    std::atomic<bool> is_unreachable_ = false;
    std::mutex mutex_;
    std::vector<std::unique_ptr<RedisConnection>> idle_;
    std::string cause_;  // of the last line in the log about an outage
    base::PeriodicTask reconnect_;
};

}  // namespace state
