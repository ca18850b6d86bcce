#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

#include "runs/records/status.h"

namespace runs {

// What the caller of a run hears.
struct Result {
    enum class Is : std::uint8_t {
        Ended,    // or it has given its answer, and goes on
        Late,     // the caller's timeout expired first
        Unclear,  // the caller can't hear how the run ends; `error` says why
    };

    std::string uid;
    Status status = Status::Todo;
    std::string output = {};
    std::string error = {};
    Is is = Is::Ended;
    std::chrono::milliseconds timeout = {};  // the one that has expired, if he is late

    bool IsLate() const { return is == Is::Late; }
    bool IsUnclear() const { return is == Is::Unclear; }

    // Nobody can tell yet what of the run will be stored.
    static Result Unclear(const std::string& uid);
    // The server ends before the run, which goes on afterwards or in another process.
    static Result GoesOn(const std::string& uid);
    // The run was lost with its process.
    static Result CutOff(const std::string& uid);
};
using ResultHandler = std::function<void(Result)>;

}  // namespace runs
