#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runs/live/run.h"

namespace runs {
class RunReader;
}

namespace chat {

// The kind of node by which a workflow calls another one. People who have started the first talk to the agents there,
// too.
inline constexpr std::string_view kWorkflowCall = "workflow-execute";

// The run that this step of another one has called; "" for none. The caller has locked that one.
std::string CalledRunOf(const runs::Run& run, const runs::Instance& step);
// The runs that this one has called.
std::vector<runs::RunPtr> CalledRuns(runs::RunReader& reader, const runs::Run& run);

}  // namespace chat
