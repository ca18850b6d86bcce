#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace state {

// Named first-in, first-out queues of texts. Each element goes to exactly one taker; only a failure of the store
// throws. An engine, "fast" or "standard", has queues of its own: the full name is "standard/execution#queue".
class Queues {
public:
    virtual ~Queues() = default;

    // Throws Error "invalid engine" for any other engine, so that no element is lost in a queue that nobody reads.
    static std::string FullName(std::string_view key, std::string_view engine);

    virtual void Push(const std::string& full_name, std::string value) = 0;
    // Waits for an element; nothing once `stop` is requested.
    virtual std::optional<std::string> WaitAndPop(const std::string& full_name, std::stop_token stop) = 0;
};

std::unique_ptr<Queues> MemoryQueues();

}  // namespace state
