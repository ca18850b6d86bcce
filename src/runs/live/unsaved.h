#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace storage {
class Connection;
}

namespace runs {

struct Execution;

// Statements for a transaction in the run's database. They may be retried, so they must have no other side effects.
using Write = std::function<void(storage::Connection&)>;
// The same for the save that closes a run, whose record it gets as that save stores it.
using ClosingWrite = std::function<void(storage::Connection&, const Execution&)>;

// Why a node instance was cancelled.
enum class CancelReason : std::uint8_t {
    LostRace,  // another branch of its event gateway was first
    Stopped,   // its run was stopped, or was ended as failed
    TimedOut,  // its own deadline has passed; it runs once more
    Failed,    // it has failed itself
};

// What has happened to a run since its last save began. The next one takes all of it.
struct Unsaved {
    bool record = false;                                          // the run's own status, times, output or error
    std::vector<std::size_t> instances;                           // by their numbers
    std::vector<std::string> variables;                           // by their names
    std::vector<std::pair<std::size_t, CancelReason>> cancelled;  // instances whose kind of node must hear of it
    std::vector<Write> nodeWrites;
    std::vector<ClosingWrite> closingWrites;

    bool IsEmpty() const {
        return !record && instances.empty() && variables.empty() && cancelled.empty() && nodeWrites.empty() &&
               closingWrites.empty();
    }
};

}  // namespace runs
