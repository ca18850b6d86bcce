#pragma once

#include <cstddef>
#include <string>

#include "runs/live/run.h"

namespace runs {

// Moves runs on: takes queued instances and runs their nodes.
class Driver {
public:
    virtual ~Driver() = default;
    // Runs the queued instance, on this thread for as long as its steps are quick.
    virtual void Drive(const RunPtr& run, std::size_t instance) = 0;
    // The same on another thread.
    virtual void Post(const RunPtr& run, std::size_t instance) = 0;
    // Handles an instance whose step was interrupted by the end of a process, and which must not simply run again.
    virtual void CutOff(const RunPtr& run, std::size_t instance) = 0;

    // Whether runs of this document take one of the slots for nodes that work outside, and how many of those are free;
    // below 0 when nodes wait for one.
    virtual bool NeedsSlot(const workflows::Definition&) const { return false; }
    virtual int FreeSlots() const { return 1; }
    // Whether the project has so few of them that one more of its runs may begin here though none is free.
    virtual bool HasFewSlots(const std::string& /*project*/) { return false; }
};

}  // namespace runs
