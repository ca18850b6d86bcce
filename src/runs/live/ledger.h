#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace runs {

// Knows each node instance of one run as queued, running, waiting or gone, and so decides alone what may run and when
// the run is over. Instances are numbered from 0. Its owner locks it; each operation is then one atomic step.
class Ledger {
public:
    enum class State : std::uint8_t { Queued, Running, Waiting, Gone };

    // Adds a queued instance and returns its number.
    std::size_t Queue();
    // Takes a queued instance for running. Exactly one caller gets it; other callers discard their queue entry.
    bool Claim(std::size_t instance);
    // A running instance begins to wait. False when its wake-up came already: then it is queued again.
    bool Park(std::size_t instance);

    // A running instance has done nothing and is queued again.
    void Requeue(std::size_t instance) { entries_[instance].state = State::Queued; }

    enum class Woken : std::uint8_t {
        Queued,      // it was waiting: the caller must have it run
        Remembered,  // it was still running and will not wait
        TooLate,     // it was woken before, or is gone
    };
    Woken Wake(std::size_t instance);

    // A running instance ends. Its successors were queued before. True for the one caller who closes the run.
    bool Finish(std::size_t instance);
    // Removes an instance that is queued or waiting. A running one is marked: its step ends without successors. False
    // when it was gone or marked already.
    bool Cancel(std::size_t instance);
    bool IsCancelled(std::size_t instance) const { return entries_[instance].cancelled; }

    State At(std::size_t instance) const { return entries_[instance].state; }
    std::size_t Size() const { return entries_.size(); }
    // How many instances are not gone.
    std::size_t Open() const { return open_; }

    // Brings back an instance as it was stored.
    void Restore(State state);

private:
    struct Entry {
        State state = State::Queued;
        bool woken = false;
        bool cancelled = false;
    };

    std::vector<Entry> entries_;
    std::size_t open_ = 0;
};

}  // namespace runs
