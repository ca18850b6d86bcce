#pragma once

#include "workflows/bindings/mcp.h"

namespace workflows {

// The schema of a tool's arguments as other programs get it: what its author wrote, completed where model providers
// would refuse all tools because of one. Arguments that no schema describes are left out.
json::Object SchemaForAgents(const ToolInputSchema& schema);

}  // namespace workflows
