#pragma once

#include <string>

#include "agents/tracing/agent_trace.h"
#include "storage/connection.h"

namespace agents {

// Stores how a running trace has ended. Its open spans are marked as "unclosed".
void EndTrace(storage::Connection& connection, AgentTrace ended);

// The same for a trace whose process was killed: what it had done until then follows from its spans.
void EndInterruptedTrace(storage::Connection& connection, const AgentTrace& trace);

}  // namespace agents
