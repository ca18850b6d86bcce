#pragma once

#include <string>
#include <vector>

#include "agents/loop/agent.h"
#include "agents/sessions/agent_messages.h"

namespace agents {

// The rows from which a session goes on; a summary that was kept stands for those before it. Only its run may ask: a
// tool that still counts as running was interrupted, and its row is closed.
std::vector<AgentMessage> LoadHistory(AgentMessages& messages, const std::string& session);

// Keeps what a run had to sum up, so that the next one needn't do it again. The run has ended and stored its rows. The
// summary goes with the row at which it ends, and people still see all rows.
void KeepSummary(AgentMessages& messages, const std::string& session, const CompactionEvent& compaction);

// A session's rows as a model reads them. Each call of a tool is followed by its result, whatever ended the run that
// made it: a provider refuses the whole conversation otherwise.
Messages ReplayHistory(const std::vector<AgentMessage>& rows);

// Puts each result behind its call. A call without one gets a text that says so, and a result without a call becomes
// something that the user has said.
Messages RepairToolPairs(const Messages& messages);

}  // namespace agents
