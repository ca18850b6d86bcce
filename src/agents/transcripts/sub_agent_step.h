#pragma once

#include <string>

#include "agents/loop/tool.h"

namespace agents {

// A call of a tool by a sub-agent, as it begins and as it ends.
struct SubAgentStep {
    std::string parentCallId;  // the call as which the sub-agent works
    std::string agent;
    std::string label;  // of the tool, for people
    ToolCall call;
    const ToolResult* result = nullptr;  // null while it runs
};

}  // namespace agents
