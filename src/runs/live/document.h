#pragma once

#include "runs/live/run.h"

namespace runs {

// What the row of an instance holds of its node: the input and output of this one pass. The run's document has the
// rest.
std::string StoredRuntime(const Run& run, const Instance& instance);
// The inverse of StoredRuntime. Older rows hold the whole node.
void TakeRuntime(const std::string& stored, Instance& instance);

// The passes of each node that are shown: the latest at each index, and all of a node that repeats itself. The caller
// has locked the run.
std::vector<std::vector<const Instance*>> ShownPasses(const Run& run);

// The run as people see it: its document, in which each node carries its results. The caller has locked the run.
workflows::WorkflowData Document(const Run& run);

}  // namespace runs
