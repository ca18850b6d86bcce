#pragma once

#include <string>

#include "agents/tracing/agent_trace.h"
#include "storage/connection.h"

namespace agents {

// Ends a running trace in the way that `end` says: from its status to its duration. Its open spans are marked as
// "unclosed".
void EndTrace(storage::Connection& connection, const std::string& uid, const AgentTrace& end);

// The same for a trace whose process was killed: what it had done until then follows from its spans.
void EndInterruptedTrace(storage::Connection& connection, const AgentTrace& trace);

}  // namespace agents
