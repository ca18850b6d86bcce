#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "agents/loop/tool_context.h"
#include "scripts/processes/child.h"

namespace scripts {
class Runner;
}

namespace agents {

// A program that an agent runs, with the rights that it has for this person: those of the project's scripts, or fewer
// for who may only read the project.
scripts::Command CommandFor(scripts::Runner& runner, const ToolContext& context, std::vector<std::string> arguments);

// After which a command ends. 0: it has none.
std::chrono::seconds TimeoutOf(const ToolContext& context, const ToolCall& call);

}  // namespace agents
