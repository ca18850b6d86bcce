#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agents/loop/tool.h"

namespace agents {

// Whether the text says yes or no, as models write it. Nothing when it says neither.
std::optional<bool> YesOrNo(std::string_view text);

// What the model is told of a call that doesn't fit the tool's parameters, "" when it does. A tool would drop an
// argument that it doesn't have, and do something else than it was asked.
std::string RefusalOf(const Tool& tool, const ToolCall& call);

}  // namespace agents
