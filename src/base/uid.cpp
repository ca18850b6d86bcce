/*
 * Packs time, node and sequence into one number, and takes time and node out of its text again.
 * The generator reads the wall clock only when it is constructed and then counts with the steady
 * clock. A mutex lets threads share one generator.
 */
#include "base/uid.h"

#include <charconv>
#include <cstdlib>

#include "base/error.h"
#include "base/network/addresses.h"

namespace base {
namespace {

constexpr Time kEpoch{std::chrono::milliseconds(1672502400000)};
constexpr int kNodeBits = 10;
constexpr int kSequenceBits = 12;

}  // namespace

UidGenerator::UidGenerator(int node)
    : node_(node), epoch_(std::chrono::steady_clock::now() - (std::chrono::system_clock::now() - kEpoch)) {
    if (node < 0 || node >= 1 << kNodeBits) throw Error(codes::kInternal, "GenerateUid=>no such node number");
}

std::int64_t UidGenerator::Milliseconds() const {
    return std::chrono::floor<std::chrono::milliseconds>(std::chrono::steady_clock::now() - epoch_).count();
}

std::string UidGenerator::GenerateUid() {
    const std::lock_guard lock(mutex_);
    // Each start of the program has another first number, here from nanoseconds: after a restart with a clock that was
    // set back, the same milliseconds come again.
    const std::int64_t first = std::abs(epoch_.time_since_epoch().count()) % (1 << (kSequenceBits - 1));
    std::int64_t now = Milliseconds();
    sequence_ = now == last_ ? sequence_ + 1 : first;
    // The sequence is used up, so this waits for the next millisecond. As first is at most 2047,
    // each millisecond has room for at least 2049 numbers.
    if (sequence_ == 1 << kSequenceBits) {
        while (now == last_) now = Milliseconds();
        sequence_ = first;
    }
    last_ = now;
    // 1000 milliseconds with node 0 and sequence 0 give 4194304000.
    return std::to_string(now << (kNodeBits + kSequenceBits) | node_ << kSequenceBits | sequence_);
}

Time SnowflakeUidToTime(std::string_view uid) {
    std::int64_t number = 0;
    const auto read = std::from_chars(uid.data(), uid.data() + uid.size(), number);
    // Also resets what from_chars has read before a stray character, such as the 12 of "12x".
    if (read.ec != std::errc() || read.ptr != uid.data() + uid.size() || number < 0) number = 0;
    return kEpoch + std::chrono::milliseconds(number >> (kNodeBits + kSequenceBits));
}

std::optional<int> NodeNumberOfUid(std::string_view uid) {
    std::int64_t number = 0;
    const auto read = std::from_chars(uid.data(), uid.data() + uid.size(), number);
    if (read.ec != std::errc() || read.ptr != uid.data() + uid.size() || number < 0) return std::nullopt;
    // Drops the sequence, then masks the time away: 2457601 gives 600.
    return static_cast<int>(number >> 12 & 1023);
}

int NodeNumber(std::string_view address) { return static_cast<int>(Ip2Long(address) % (1 << kNodeBits)); }

}  // namespace base
