#pragma once

#include "agents/tools/platform/platform_call.h"

namespace agents {

// A version of a workflow as the server answers it.
struct WorkflowSnapshot {
    std::int64_t version = 0;
    std::string name;
    std::string desc;
    bool enabled = false;
    bool agentEnabled = false;
    std::string inputSchema;
    std::string outputSchema;
    std::string engine;
    std::string triggerApp;
    std::string apps;  // the text of the document, or only of its list of nodes
};
BOOST_DESCRIBE_STRUCT(WorkflowSnapshot, (),
                      (version, name, desc, enabled, agentEnabled, inputSchema, outputSchema, engine, triggerApp, apps))

// What differs in the newer one: {"fromVersion", "toVersion", "fields", "nodes"}, the last two only when something
// does. Where nodes lie on the canvas doesn't count. Throws Error for nodes that can't be read.
json::Object DiffWorkflowVersions(const WorkflowSnapshot& older, const WorkflowSnapshot& newer);

// The same for what others have made of a workflow since this version; null when it can't be read.
json::Value ChangesSince(const PlatformCall& call, std::int64_t workflow, std::int64_t version);

// What differs between the current version of a workflow and the one before it.
std::string GetWorkflowVersion(const PlatformCall& call);

}  // namespace agents
