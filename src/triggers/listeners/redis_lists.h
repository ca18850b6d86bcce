#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "state/redis/redis_connection.h"
#include "triggers/listeners/transport.h"

namespace accounts {
class Credentials;
}

namespace triggers {

// The elements of a Redis list, in the order in which they were pushed. Each leaves the list as its run begins.
class RedisLists final : public Transport {
public:
    explicit RedisLists(accounts::Credentials& credentials) : credentials_(credentials) {}

    void Check(const Target& target, const std::optional<PortAddress>& current) override;
    std::string Credential(const Target& target) override;
    void Listen(Listener& listener) override;

private:
    struct List {
        state::RedisAddress server;
        std::int64_t database = 0;
        std::string key;
        bool pushedLeft = false;
    };

    List Read(const Target& target) const;
    static void Enter(state::RedisConnection& connection, const List& list);
    static void GiveBack(const Target& target, const List& list, const std::string& element);

    accounts::Credentials& credentials_;
};

// Why these settings name no list; "" when they do.
std::string_view ProblemOfRedisList(std::string_view method, std::int64_t database, std::string_view key);

}  // namespace triggers
