/*
 * Moves a run between resting, saving and outdated, and hands each save the callbacks that were
 * queued before it began.
 */
#include "runs/live/save_state.h"

#include <utility>

namespace runs {

bool SaveState::Ask(std::function<void()>& then) {
    if (now_ == Is::Dropped) return false;
    if (then) waiting_.push_back(std::move(then));
    const bool begins = now_ == Is::Resting;
    now_ = begins ? Is::Saving : Is::Outdated;
    return begins;
}

SaveState::Callbacks SaveState::Begin() {
    // This also clears an Outdated set between Ask and Begin: those callers are in the list taken
    // here, so they need no further save.
    now_ = Is::Saving;
    return std::exchange(waiting_, {});
}

// They go in front of those who came meanwhile, which keeps the order of asking.
void SaveState::PutBack(const Callbacks& waiting) { waiting_.insert(waiting_.begin(), waiting.begin(), waiting.end()); }

bool SaveState::End() {
    if (now_ == Is::Dropped) return false;
    now_ = now_ == Is::Outdated ? Is::Saving : Is::Resting;
    return now_ == Is::Saving;
}

SaveState::Callbacks SaveState::Drop() {
    now_ = Is::Dropped;
    return std::exchange(waiting_, {});
}

}  // namespace runs
