#pragma once

#include <vector>

#include "agents/loop/compaction.h"
#include "agents/sessions/agent_messages.h"

namespace agents {

// The rows from which a session goes on. Only its run may ask: a tool that still counts as running was interrupted, and
// its row is closed.
std::vector<AgentMessage> LoadHistory(AgentMessages& messages, const std::string& session);

// A session's rows as a model reads them. Each call of a tool is followed by its result, whatever ended the run that
// made it: a provider refuses the whole conversation otherwise.
Messages ReplayHistory(const std::vector<AgentMessage>& rows);

// Puts each result behind its call. A call without one gets a text that says so, and a result without a call becomes
// something that the user has said.
Messages RepairToolPairs(const Messages& messages);

}  // namespace agents
