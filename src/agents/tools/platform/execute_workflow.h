#pragma once

#include "agents/tools/platform/platform_call.h"

namespace agents {

// Runs a workflow and waits for its end. Returns what it has answered, or how it has ended.
std::string ExecuteWorkflow(const PlatformCall& call);

}  // namespace agents
