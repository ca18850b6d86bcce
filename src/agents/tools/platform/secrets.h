#pragma once

#include <string_view>

#include "agents/loop/tool.h"

namespace agents {

// Stands for a secret in what is stored and shown of a call. No tool takes it as a value.
inline constexpr std::string_view kRedacted = "[redacted]";

// The call as it is stored and shown: a credential's parameters and a variable's value are for the tool alone.
ToolCall WithoutSecrets(ToolCall call);
// The same for the result's summary of the arguments.
std::string SummaryWithoutSecrets(const ToolCall& call, const ToolResult& result);

}  // namespace agents
