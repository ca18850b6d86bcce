#pragma once

#include <string_view>

#include "workflows/document/document.h"
#include "workflows/document/node_types.h"

namespace workflows {

// The node with which the workflow's runs begin: of several that can start one, the last in the document. Nothing else
// may be registered, called or shown as its start. Null without any.
const AppData* LiveStart(const WorkflowData& document, const NodeTypes& types);
// The same in the document of a stored workflow, which knows the kind of this node: its `triggerApp`.
const AppData* LiveStart(const WorkflowData& document, std::string_view trigger_app);

}  // namespace workflows
