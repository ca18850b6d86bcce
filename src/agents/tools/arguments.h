#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "agents/loop/tool.h"

// How the built-in tools read what a model has written.
namespace agents {

// A path without the blanks around it, the "@" before it, and with ordinary blanks for unusual ones.
std::string NormalizeToolPath(std::string_view path);

// A whole number, which may be given as text. 0 for anything else; one that is too large is the largest.
std::int64_t IntArg(const ToolCall& call, std::string_view key);

// A duration, which may have a unit, as in "10s" and "5 min". 0 when it is missing; Error for anything else.
std::chrono::seconds SecondsArg(const ToolCall& call, std::string_view key);

// {"KEY": TEXT}, for ToolResult::argsSummary.
std::string Summary(std::string_view key, std::string_view value);

}  // namespace agents
