#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "runs/live/run.h"

namespace runs {

// The inputs and outputs of a run's instances, wherever they are: with the run in memory, or still in its rows. A run
// may have gigabytes of them, so they are taken one after the other.
class Passes {
public:
    // Of a run that is in memory, which the caller has locked.
    explicit Passes(const Run& run) : run_(run) {}
    virtual ~Passes() = default;
    Passes(const Passes&) = delete;

    // Its instances may lack everything but their places.
    const Run& OfRun() const { return run_; }

    // Calls `take` with these instances, in this order, until it returns false.
    using Take = std::function<bool(const Instance&)>;
    virtual void Read(std::span<const int> numbers, const Take& take) const {
        for (const int number : numbers)
            if (!take(run_.At(static_cast<std::size_t>(number)))) return;
    }

    struct Failure {
        std::size_t place = 0;    // among the numbers
        std::string errorStatus;  // that the node took for an answer; "": it has failed itself
    };
    // Which of these instances, all of one node, have failed, in this order. That needs none of their results.
    virtual std::vector<Failure> FindFailures(std::span<const int> numbers) const;

private:
    const Run& run_;
};

}  // namespace runs
