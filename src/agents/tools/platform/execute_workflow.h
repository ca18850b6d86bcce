#pragma once

#include "agents/tools/platform/platform_call.h"

namespace workflows {
struct WorkflowInterface;
}

namespace agents {

inline constexpr std::string_view kExecuteWorkflow = "execute_workflow";

// Throws Error unless the agent may start the workflows of its project, by whatever tool.
void CheckMayStart(const ToolContext& context);
// Throws Error when too many agents have started each other's workflows in a row, of whatever projects.
void CheckDepth(const ToolContext& context);

// Runs a workflow and waits for its end. Returns what it has answered, or how it has ended.
std::string ExecuteWorkflow(const PlatformCall& call);

// Tells a model which workflows it may run, and what they take.
std::string WorkflowAgentToolsPrompt(const std::vector<workflows::WorkflowInterface>& workflows);

}  // namespace agents
