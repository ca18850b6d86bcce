/*
 * Shares a list of live machines through Redis. Register writes the figures of the machines in
 * own_ under keys that expire, and adds their addresses to one set; it runs on construction and
 * then every 10 s. GetNodeList reads that set and the keys of each address, and removes the
 * addresses whose key has expired. An outage is ignored in Register but reaches the caller of
 * GetNodeList as Unavailable.
 */
#include "state/redis/redis_node_list.h"

#include <algorithm>
#include <cstdlib>

#include "state/redis/redis.h"
#include "state/unavailable.h"

namespace state {
namespace {

constexpr const char* kAddresses = "workflow_alive_ips";
constexpr std::chrono::seconds kInterval(10);
// This is three times kInterval, so a single missed round doesn't drop a machine.
constexpr const char* kExpirySeconds = "30";

class InRedis final : public NodeList {
public:
    InRedis(Redis& redis, std::unique_ptr<NodeList> own) : redis_(redis), own_(std::move(own)) { Register(); }

    std::vector<NodeInfo> GetNodeList() override {
        std::vector<NodeInfo> nodes;
        for (const RedisReply& address : redis_.Call({"SMEMBERS", kAddresses}).elements) {
            const std::string& ip = address.text.value();
            const auto values = redis_.Call({"MGET", ip, ip + "_mem", ip + "_cpu", ip + "_disk"}).elements;
            // Members of a set have no expiry of their own, so a reader has to remove the dead
            // ones. A machine that comes back is added again by the SADD of its next round.
            if (!values.at(0).text) {
                redis_.Call({"SREM", kAddresses, ip});
                continue;
            }
            // The figures are written before the key of the address and may expire just before it.
            // Missing ones then read as an empty object and as 0.
            nodes.push_back({.ip = ip,
                             .memory = json::To<MemoryFigures>(json::Parse(values.at(1).text.value_or("{}"))),
                             .cpuPercent = std::strtod(values.at(2).text.value_or("").c_str(), nullptr),
                             .diskPercent = std::strtod(values.at(3).text.value_or("").c_str(), nullptr)});
        }
        // SMEMBERS returns its members in no particular order.
        std::ranges::sort(nodes, {}, &NodeInfo::ip);
        return nodes;
    }

private:
    void Register() {
        std::vector<RedisCommand> commands;
        const auto set = [&](std::string key, std::string value) {
            commands.push_back({"SET", std::move(key), std::move(value), "EX", kExpirySeconds});
        };
        // Redis runs the commands in this order, so a reader that finds the key of a new address
        // finds its figures too.
        for (const NodeInfo& node : own_->GetNodeList()) {
            set(node.ip + "_mem", json::Text(json::ToValue(node.memory)));
            set(node.ip + "_cpu", std::to_string(node.cpuPercent));
            set(node.ip + "_disk", std::to_string(node.diskPercent));
            set(node.ip, "1");
            commands.push_back({"SADD", kAddresses, node.ip});
        }
        try {
            redis_.Pipeline(commands);
        } catch (const Unavailable&) {
            // The outage is in the log already, and the next round writes everything again.
        }
    }

    Redis& redis_;
    const std::unique_ptr<NodeList> own_;
    // As the last member, the task is built after redis_ and own_, which its rounds use, and
    // destroyed before them.
    base::PeriodicTask task_{"register the node", kInterval, [this](std::stop_token) { Register(); }};
};

}  // namespace

std::unique_ptr<NodeList> RedisNodeList(Redis& redis, std::unique_ptr<NodeList> own) {
    return std::make_unique<InRedis>(redis, std::move(own));
}

}  // namespace state
