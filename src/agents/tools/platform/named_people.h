#pragma once

#include "agents/tools/platform/platform_call.h"

namespace agents {

// Throws Error when nodes of the workflow ask people who have no account. People choose them from a list; a model may
// make a name up, and only the run would fail.
void CheckNamedPeople(const PlatformCall& call, const std::string& workflow);

}  // namespace agents
