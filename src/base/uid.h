#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"

namespace base {

// Generates the identifiers of runs, node instances and other records: decimal text of 41 bits of milliseconds since
// 2023 began at UTC+8, 10 bits of node and 12 bits of sequence. They grow strictly, also when the wall clock is set
// back.
class UidGenerator {
public:
    explicit UidGenerator(int node);  // 0 to 1023, no other process of the installation may have it

    std::string GenerateUid();

private:
    std::int64_t Milliseconds() const;

    const std::int64_t node_;
    const std::chrono::steady_clock::time_point epoch_;
    std::mutex mutex_;
    std::int64_t last_ = -1;
    std::int64_t sequence_ = 0;
};

// When the identifier was generated. A text that is no identifier counts as 0.
Time SnowflakeUidToTime(std::string_view uid);

// The node number of the process that generated it; nothing for a text that is no identifier.
std::optional<int> NodeNumberOfUid(std::string_view uid);

// The node number that an IPv4 address suggests: its low ten bits.
int NodeNumber(std::string_view address);

}  // namespace base
