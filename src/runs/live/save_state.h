#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace runs {

// Whether a run is being saved. One save at a time, in order, and none any more once this process has dropped the run.
// Its owner locks it, as the Ledger.
class SaveState {
public:
    enum class Is : std::uint8_t {
        Resting,
        Saving,
        Outdated,  // the save in flight lacks something that somebody waits for: another one follows at once
        Dropped,
    };
    using Callbacks = std::vector<std::function<void()>>;

    Is Now() const { return now_; }

    // Asks for a save of everything that has happened so far. `then`, if there is one, is taken to be called after it;
    // it stays where it is when the run is dropped. True for the one caller who must begin the save.
    [[nodiscard]] bool Ask(std::function<void()>& then);
    // A save begins with all that has happened: gives it those who wait. Not for a run that is dropped.
    [[nodiscard]] Callbacks Begin();
    // What the save had taken isn't stored, and goes into the next one.
    void PutBack(const Callbacks& waiting);
    // The save is durable. True when its caller must begin another one.
    [[nodiscard]] bool End();
    // Returns those who waited, to be discarded outside the lock.
    [[nodiscard]] Callbacks Drop();

private:
    Is now_ = Is::Resting;
    Callbacks waiting_;
};

}  // namespace runs
