/*
 * Implements queues as Redis lists, pushed at the tail and popped at the head, so that processes
 * can share them. Names that begin with "fast/" go to an in-memory implementation instead. An
 * Unavailable from Redis ends a push or a wait and passes to the caller.
 */
#include "state/redis/redis_queues.h"

#include "state/redis/redis.h"

namespace state {
namespace {

// The timeout of a blocking pop: for this long a consumer doesn't see its stop token.
constexpr const char* kBlockSeconds = "0.1";

class InRedis final : public Queues {
public:
    explicit InRedis(Redis& redis) : redis_(redis) {}

    void Push(const std::string& full_name, std::string value) override {
        if (IsLocal(full_name)) return local_->Push(full_name, std::move(value));
        redis_.Call({"RPUSH", full_name, std::move(value)});
    }

    std::optional<std::string> WaitAndPop(const std::string& full_name, std::stop_token stop) override {
        if (IsLocal(full_name)) return local_->WaitAndPop(full_name, std::move(stop));
        while (!stop.stop_requested()) {
            RedisReply popped = redis_.Call({"BLPOP", full_name, kBlockSeconds});
            // A BLPOP that times out gives a nil reply, which has no elements. Otherwise they are
            // the name of the list and the value.
            if (popped.elements.empty()) continue;
            std::optional<std::string>& value = popped.elements.back().text;
            if (!stop.stop_requested()) return std::move(value);
            // The stop came while the pop was waiting, so the value goes back to the head, where
            // it is again the next one out.
            redis_.Call({"LPUSH", full_name, std::move(*value)});
        }
        return std::nullopt;
    }

private:
    static bool IsLocal(const std::string& full_name) { return full_name.starts_with("fast/"); }

    Redis& redis_;
    const std::unique_ptr<Queues> local_ = MemoryQueues();
};

}  // namespace

std::unique_ptr<Queues> RedisQueues(Redis& redis) { return std::make_unique<InRedis>(redis); }

}  // namespace state
