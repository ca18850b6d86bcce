#pragma once

#include "runs/live/run.h"

namespace runs {

// The node of an instance as it is stored: with the input and output of this one pass.
workflows::AppData WithRuntime(const Run& run, const Instance& instance);
// The inverse of WithRuntime.
void TakeRuntime(workflows::AppData app, Instance& instance);

// The run as people see it: its document, in which each node carries its results. The caller has locked the run.
workflows::WorkflowData Document(const Run& run);

}  // namespace runs
