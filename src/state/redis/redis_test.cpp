/*
 * Tests the Redis client and the node list against a real server, and skips them when the
 * environment names none. The first test puts a relay between client and server to cut or silence
 * the link; the second talks to the server directly and removes a key by hand.
 */
#include "state/redis/redis.h"

#include "state/node_list.h"
#include "state/redis/redis_node_list.h"
#include "state/redis/test_redis.h"
#include "state/unavailable.h"

namespace state {
namespace {

class RedisTest : public testing::Test {
protected:
    void SetUp() override {
        if (!std::getenv("QUENRIFT_TEST_REDIS")) GTEST_SKIP() << "needs a server: run it through scripts/with-redis";
    }
};

bool Answers(Redis& redis) {
    try {
        return redis.Call({"PING"}).text == "PONG";
    } catch (const Unavailable&) {
        return false;
    }
}

TEST_F(RedisTest, OnlyTheFirstCallWaitsForASilentServer) {
    storage::TestRelay relay(TestRedisAddress().port);
    Redis redis({"127.0.0.1", relay.Port(), TestRedisAddress().password});
    // The refusal throws just as an outage does, but the link isn't broken, so the next call must
    // still go through.
    EXPECT_THROW(redis.Call({"NONSENSE"}), Unavailable);
    EXPECT_TRUE(Answers(redis)) << "a refused command is no outage";
    relay.Set(Link::Down);
    relay.Set(Link::Up);
    EXPECT_TRUE(Answers(redis)) << "a connection that ended while it was idle costs no call";

    relay.Set(Link::Silent);
    // The first call waits out the 1 s timeout of the connection. The second finds the server
    // marked as away and throws without using the network.
    EXPECT_LT(TimeOf([&] { EXPECT_FALSE(Answers(redis)); }), 1500ms);
    EXPECT_LT(TimeOf([&] { EXPECT_FALSE(Answers(redis)); }), 200ms);
    relay.Set(Link::Up);
    // A background check that began while the link was silent may first have to time out, so this
    // allows far more than the 200 ms between checks.
    EXPECT_TRUE(Eventually([&] { return Answers(redis); }, 3s));
}

TEST_F(RedisTest, AMachineIsListedWhileItsKeyLives) {
    struct Fixed final : NodeList {
        std::vector<NodeInfo> GetNodeList() override { return {{"192.0.2.77", {8, 6, 2, 25}, 12.5, 50}}; }
    };
    Redis redis(TestRedisAddress());
    const auto nodes = RedisNodeList(redis, std::make_unique<Fixed>());
    const auto find = [&]() -> std::optional<NodeInfo> {
        for (const NodeInfo& node : nodes->GetNodeList())
            if (node.ip == "192.0.2.77") return node;
        return std::nullopt;
    };
    // The constructor registers the node before it returns, so the list has it without waiting for
    // a periodic round.
    const NodeInfo node = find().value();
    EXPECT_EQ(std::tuple(node.memory.available, node.cpuPercent, node.diskPercent), std::tuple(6, 12.5, 50));
    // More than 10 s must be left, so that the key outlives the pause until the next round.
    EXPECT_GT(redis.Call({"TTL", node.ip}).integer, 10);
    // Deleting the key stands for its expiry. The next round is up to 10 s away, so the checks
    // below normally run before it writes the key again.
    redis.Call({"DEL", node.ip});
    EXPECT_FALSE(find());
    // The address left the set through the GetNodeList call inside find, so this check depends on
    // the one above.
    EXPECT_EQ(redis.Call({"SISMEMBER", "workflow_alive_ips", node.ip}).integer, 0);
}

}  // namespace
}  // namespace state
