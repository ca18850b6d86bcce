#pragma once

#include "agents/tools/platform/platform_call.h"

namespace agents {

// Throws Error when nodes of the document name people, forms, tables, agents or the like that there aren't, and says
// which there are. People choose them from lists; a model may make them up, and only a run would fail. What the
// `stored` workflow names already may be gone, and stands in the way of no other change; null for a new one.
void CheckNames(const PlatformCall& call, const json::Value& document, const json::Value& stored);

}  // namespace agents
