#pragma once

#include <cstdint>
#include <vector>

#include "runs/records/execution.h"
#include "workflows/document/document.h"

namespace runs {

// What readers want to know of a run.
enum class Detail : std::uint8_t { Record, Document };

// A run as readers see it at one moment.
struct Snapshot {
    Execution execution;  // with its status, times, output and error; without `apps`
    // If that was asked for: its document, in which each node has its latest outputs; and for each node, how many are
    // left out in front of them.
    workflows::WorkflowData document;
    std::vector<std::int64_t> earlier;
};
BOOST_DESCRIBE_STRUCT(Snapshot, (), (execution, document, earlier))

}  // namespace runs
