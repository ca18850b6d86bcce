#pragma once

#include <chrono>

namespace runs {

// How long the caller of a run waits. One that has given its answer by then goes on without him, any other is stopped.
struct Patience {
    constexpr Patience(std::chrono::milliseconds always) : Patience(always, always) {}
    constexpr Patience(std::chrono::milliseconds usual, std::chrono::milliseconds with_model)
        : usual(usual), withModel(with_model) {}

    std::chrono::milliseconds usual;
    std::chrono::milliseconds withModel;  // for an answer where the workflow, or one that it calls, asks a model
};

}  // namespace runs
