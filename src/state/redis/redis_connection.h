#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct redisContext;

namespace state {

struct RedisAddress {
    std::string host;
    std::string port;
    std::string password;  // empty: the server asks for none
};

using RedisCommand = std::vector<std::string>;

struct RedisReply {
    std::int64_t integer = 0;
    std::optional<std::string> text;
    std::vector<RedisReply> elements;
};

// One connection; one thread at a time uses it. Every failure throws Unavailable, and the connection is of no use
// afterwards.
class RedisConnection {
public:
    static constexpr std::chrono::seconds kTimeout{1};

    // Connecting and each reply may take as long as `timeout`.
    explicit RedisConnection(const RedisAddress& address, std::chrono::seconds timeout = kTimeout);

    RedisReply Call(const RedisCommand& command);

    // For pipelines and subscriptions: appended commands leave together with the next Flush or Receive.
    void Append(const RedisCommand& command);
    void Flush();
    RedisReply Receive();
    // What has arrived by now, without waiting for more.
    std::vector<RedisReply> ReceiveArrived();

    // Whether the link failed, as opposed to the server refusing a command.
    bool IsBroken() const;
    int Socket() const;
    // Waits for this long at most. On an idle connection it means that the server has closed it.
    bool IsReadable(std::chrono::milliseconds wait = {}) const;

private:
    [[noreturn]] void Fail() const;

    std::unique_ptr<redisContext, void (*)(redisContext*)> context_;
};

}  // namespace state
