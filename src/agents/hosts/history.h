#pragma once

#include <vector>

#include "agents/loop/compaction.h"
#include "agents/sessions/agent_message.h"

namespace agents {

// A session's rows as a model reads them. Each call of a tool is followed by its result, whatever ended the run that
// made it: a provider refuses the whole conversation otherwise.
Messages ReplayHistory(const std::vector<AgentMessage>& rows);

// Puts each result behind its call. A call without one gets a text that says so, and a result without a call becomes
// something that the user has said.
Messages RepairToolPairs(const Messages& messages);

}  // namespace agents
