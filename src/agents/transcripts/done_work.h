#pragma once

#include <string>
#include <vector>

#include "agents/loop/agent.h"
#include "base/json/json.h"

namespace agents {

// What an agent had done with its tools before it was cut off, so that nobody does it again. "" when that is nothing.
std::string WorkOf(const RunResult& result);
// The same by the steps of a sub-agent that are kept with its call.
std::string WorkOf(const json::Array& steps);

}  // namespace agents
