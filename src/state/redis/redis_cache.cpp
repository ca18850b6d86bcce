/*
 * Keeps cache values, counters and sorted sets in Redis, with one command, script or pipeline for
 * each call. It holds no state but the reference to Redis, so processes that use the same server
 * share the values. An Unavailable from Redis passes through to the caller. Throughout, an expiry
 * of zero or less means that the key doesn't expire.
 */
#include "state/redis/redis_cache.h"

#include <fmt/format.h>

#include <algorithm>

#include "state/redis/redis.h"

namespace state {
namespace {

// KEYS are the counters and ARGV their expiries.
constexpr const char* kCountTogether = R"(
local anew = redis.call('EXISTS', unpack(KEYS)) < #KEYS
local counts = {}
for at, key in ipairs(KEYS) do
    if anew then redis.call('DEL', key) end
    counts[at] = redis.call('INCR', key)
    if anew and tonumber(ARGV[at]) > 0 then redis.call('EXPIRE', key, ARGV[at]) end
end
return counts)";

// PERSIST alone can't tell an absent key from one without an expiry.
constexpr const char* kPersist = "redis.call('PERSIST', KEYS[1]) return redis.call('EXISTS', KEYS[1])";

class InRedis final : public Cache {
public:
    explicit InRedis(Redis& redis) : redis_(redis) {}

    void SetCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        Set({"SET", key, std::move(value)}, seconds);
    }

    void AddCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        // NX writes only when the key is absent, and XX below only when it exists. An unmet
        // condition gives a nil reply, which Set ignores, so the caller isn't told.
        Set({"SET", key, std::move(value), "NX"}, seconds);
    }

    void ReplaceCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        Set({"SET", key, std::move(value), "XX"}, seconds);
    }

    void DeleteCacheValue(const std::string& key) override { redis_.Call({"DEL", key}); }

    std::optional<std::string> GetCacheValueString(const std::string& key) override {
        // An absent key gives a nil reply, whose text stays unset, whereas an empty value gives an
        // empty string.
        return redis_.Call({"GET", key}).text;
    }

    bool IsCacheValueExist(const std::string& key) override { return redis_.Call({"EXISTS", key}).integer == 1; }

    bool SetExpiry(const std::string& key, std::int64_t seconds) override {
        // Either way the result tells whether the key exists, not whether its expiry changed.
        if (seconds <= 0) return redis_.Call({"EVAL", kPersist, "1", key}).integer == 1;
        return redis_.Call({"EXPIRE", key, ExpiryText(seconds)}).integer == 1;
    }

    // The counters live and end together. With a = 4 and b expired, EXISTS finds 1 of 2 keys, so
    // both are deleted and the result is {1, 1}. With both present they just go up by one, and
    // their expiries aren't renewed.
    std::vector<std::int64_t> CountTogether(std::span<const Counter> counters) override {
        if (counters.empty()) return {};
        RedisCommand command{"EVAL", kCountTogether, std::to_string(counters.size())};
        for (const Counter& counter : counters) command.push_back(counter.key);
        for (const Counter& counter : counters) command.push_back(ExpiryText(counter.seconds));
        std::vector<std::int64_t> counts;
        for (const RedisReply& count : redis_.Call(command).elements) counts.push_back(count.integer);
        return counts;
    }

    void AddToSortedSets(std::span<const Addition> additions) override {
        std::vector<RedisCommand> commands;
        for (const Addition& addition : additions) {
            // ZADD without a member is an error, which would surface as Unavailable for the whole
            // pipeline.
            if (addition.scores.empty()) continue;
            RedisCommand add{"ZADD", addition.key};
            for (const auto& [member, score] : addition.scores) add.insert(add.end(), {fmt::to_string(score), member});
            commands.push_back(std::move(add));
            // Ranks run from the lowest score. With max = 100 this removes ranks 0 to -101, which
            // leaves the 100 highest; a set of 100 or fewer loses nothing.
            commands.push_back({"ZREMRANGEBYRANK", addition.key, "0", fmt::format("-{}", addition.max + 1)});
        }
        if (!commands.empty()) redis_.Pipeline(commands);
    }

    std::vector<std::string> ReadSortedSets(std::span<const std::string> keys) override {
        if (keys.empty()) return {};
        std::vector<RedisCommand> commands;
        for (const std::string& key : keys) commands.push_back({"ZRANGE", key, "0", "-1"});
        // The members follow the order of the keys, lowest score first within each, and one that
        // is in two sets appears twice.
        std::vector<std::string> members;
        for (RedisReply& set : redis_.Pipeline(commands))
            for (RedisReply& member : set.elements) members.push_back(std::move(member.text).value_or(""));
        return members;
    }

    void DeleteSortedSet(const std::string& key) override { redis_.Call({"DEL", key}); }

private:
    static std::string ExpiryText(std::int64_t seconds) { return std::to_string(std::min(seconds, kMaxSeconds)); }

    void Set(RedisCommand command, std::int64_t seconds) {
        // Without EX, a SET that overwrites a key also clears its earlier expiry.
        if (seconds > 0) command.insert(command.end(), {"EX", ExpiryText(seconds)});
        redis_.Call(command);
    }

    Redis& redis_;
};

}  // namespace

std::unique_ptr<Cache> RedisCache(Redis& redis) { return std::make_unique<InRedis>(redis); }

}  // namespace state
