#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace state {

// Named 64-bit counters that every process of an installation sees. Each call is one atomic operation; an absent
// counter is 0. Only a failure of the store throws.
class Counters {
public:
    virtual ~Counters() = default;

    virtual void Set(const std::string& name, std::int64_t value) = 0;
    virtual std::int64_t Get(const std::string& name) = 0;
    // Both return the new value.
    virtual std::int64_t Incr(const std::string& name) = 0;
    virtual std::int64_t Decr(const std::string& name) = 0;
    virtual void Remove(const std::string& name) = 0;
};

std::unique_ptr<Counters> MemoryCounters();

}  // namespace state
