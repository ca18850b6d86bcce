/*
 * Moves each instance from queued through running to waiting or gone, and back to queued on a
 * wake-up, while open_ stays the number of instances that are not gone, so that Finish can tell
 * who closes the run.
 */
#include "runs/live/ledger.h"

namespace runs {

std::size_t Ledger::Queue() {
    entries_.emplace_back();
    ++open_;
    return entries_.size() - 1;
}

bool Ledger::Claim(std::size_t instance) {
    Entry& entry = entries_[instance];
    if (entry.state != State::Queued) return false;
    entry.state = State::Running;
    // This step consumes the wake-up; from here on the next one counts.
    entry.woken = false;
    return true;
}

bool Ledger::Park(std::size_t instance) {
    Entry& entry = entries_[instance];
    // The mark stays set when the instance is queued again, so another wake-up before the next
    // Claim is too late.
    entry.state = entry.woken ? State::Queued : State::Waiting;
    return entry.state == State::Waiting;
}

Ledger::Woken Ledger::Wake(std::size_t instance) {
    Entry& entry = entries_[instance];
    if (entry.woken || entry.cancelled) return Woken::TooLate;
    if (entry.state == State::Waiting) {
        entry.state = State::Queued;
        entry.woken = true;
        return Woken::Queued;
    }
    if (entry.state != State::Running) return Woken::TooLate;
    entry.woken = true;
    return Woken::Remembered;
}

bool Ledger::Finish(std::size_t instance) {
    Entry& entry = entries_[instance];
    if (entry.state == State::Gone) return false;
    entry.state = State::Gone;
    return --open_ == 0;
}

bool Ledger::Cancel(std::size_t instance) {
    Entry& entry = entries_[instance];
    if (entry.state == State::Gone || entry.cancelled) return false;
    entry.cancelled = true;
    // A running one stays counted in open_ until its own Finish, so each instance is subtracted
    // once.
    if (entry.state != State::Running) {
        entry.state = State::Gone;
        --open_;
    }
    return true;
}

void Ledger::Restore(State state) {
    entries_.push_back({.state = state});
    if (state != State::Gone) ++open_;
}

}  // namespace runs
