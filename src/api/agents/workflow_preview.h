#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace api {

// What a page draws of a workflow that an agent writes with the tool "create_workflow" or "modify_workflow", as
// {"workflowPreview": ...}: its name, its first nodes and their connections, and what came of it. Nothing when the
// arguments hold no workflow.
std::optional<std::string> PreviewWorkflow(std::string_view tool, std::string_view arguments, std::string_view result);

}  // namespace api
