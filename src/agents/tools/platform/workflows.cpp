#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/execute_workflow.h"
#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/short_documents.h"
#include "agents/tools/platform/workflow_changes.h"

namespace agents {
namespace {

using Call = PlatformCall;

std::string ListExecutions(const Call& call) {
    static constexpr std::string_view kStatuses[] = {"", "todo", "doing", "pause", "done", "error", "stop"};
    const std::string& status = call.Text("status");
    if (std::ranges::find(kStatuses, status) == std::end(kStatuses))
        base::ThrowInvalid(fmt::format("unknown status: {}. Use done, error, doing, todo, pause, or stop", status));
    const std::string answer =
        call.Post("/v1/execution/list", {{"workflowId", WholeNumber(call.Text("workflow_id")).value_or(0)},
                                         {"status", json::Array{json::Value(status)}},
                                         {"limit", call.Limit(10)},
                                         {"offset", 0}});
    json::Value result = ResultIn(answer);
    json::Object* const members = result.if_object();
    json::Value* const list = members ? members->if_contains("list") : nullptr;
    if (!list || !list->is_array()) return answer;
    // It isn't about the workflow as it is now, and a model would take it for that.
    for (json::Value& run : list->get_array())
        if (run.is_object()) run.get_object().erase("enabled");
    return json::Text({{"response", std::move(result)}});
}

// The route turns the switch, whatever it says.
std::string EnableWorkflow(const Call& call) {
    const std::int64_t id = call.Id("id", "invalid workflow id");
    const bool wanted = call.Flag("enabled");
    const std::string stored = call.Post("/v1/workflow/get", {{"id", id}});
    const json::Value workflow = ResultIn(stored);
    const json::Value* const enabled = workflow.is_object() ? workflow.get_object().if_contains("enabled") : nullptr;
    if (!enabled) return stored;
    if (*enabled != wanted)
        if (std::string answer = call.Post("/v1/workflow/enabled", {{"id", id}}); ResultIn(answer).is_null())
            return answer;
    return json::Text({{"response", {{"id", id}, {"enabled", wanted}}}});
}

}  // namespace

std::vector<PlatformTool> WorkflowTools() {
    return {
        {kWorkflowSkill,
         "create_workflow",
         "Create a workflow from a complete workflow JSON string. It stays disabled unless its enabled is true. Read "
         "the workflow skill for the object shape, templates, and node references. When a node uses agent-app or "
         "another agent node, tell the user that it can access local files and data.",
         {Needs("workflow_json", "Complete workflow JSON string.")},
         [](const Call& call) {
             return call.Send({.method = "POST", .path = "/v1/workflow/create", .body = call.Text("workflow_json")});
         }},
        {kWorkflowSkill,
         "modify_workflow",
         "Replace a workflow. Call get_workflow first, then send the full JSON including workflowId. After success, "
         "show a change comparison. Members that get_workflow leaves out are empty or at their default: leave them "
         "out, "
         "too. Read the workflow skill for the object shape.",
         {Needs("workflow_json", "Complete workflow JSON string, including integer workflowId. enabled may be set.")},
         [](const Call& call) {
             return call.Send({.method = "POST", .path = "/v1/workflow/modify", .body = call.Text("workflow_json")});
         }},
        {kWorkflowSkill,
         "list_workflows",
         "List workflows of the current project.",
         {Takes("keyword", "Search keyword."), Takes("limit", "Maximum number of results. Default 10.", kNumber)},
         [](const Call& call) {
             return call.Post(
                 "/v1/workflow/list",
                 {{"keyword", call.Text("keyword")}, {"limit", call.Limit(10)}, {"offset", 0}, {"enabled", -1}});
         }},
        {kWorkflowSkill,
         "get_workflow",
         "Get a workflow's structure and config.",
         {Needs("id", "Workflow id.")},
         [](const Call& call) {
             return WithShortWorkflow(call.Post("/v1/workflow/get", {{"id", call.Id("id", "invalid workflow id")}}));
         }},
        {kWorkflowSkill,
         "get_workflow_version",
         "Diff the current workflow version against the previous one. Call after modify_workflow.",
         {Needs("workflow_id", "Workflow id.")},
         GetWorkflowVersion},
        {kWorkflowSkill,
         "list_executions",
         "List workflow execution records.",
         {Takes("workflow_id", "Workflow id. Omit to list every workflow."),
          Takes("status", "Status filter: done, error, doing, todo, pause, or stop."),
          Takes("limit", "Maximum number of results. Default 10.", kNumber)},
         ListExecutions},
        {kWorkflowSkill,
         "get_execution",
         "Get one execution, including each node's status, output, and timing.",
         {Needs("uid", "Execution uid from list_executions.")},
         [](const Call& call) {
             return WithShortRun(call.Post("/v1/execution/get", {{"uid", call.Required("uid")}}));
         }},
        {kWorkflowSkill,
         "stop_execution",
         "Stop a running execution.",
         {Needs("uid", "Execution uid.")},
         [](const Call& call) {
             return call.Post("/v1/execution/stop", {{"uid", call.Text("uid")}});
         }},
        {kWorkflowSkill,
         "retry_execution",
         "Retry an execution with its original trigger data.",
         {Needs("uid", "Execution uid.")},
         [](const Call& call) {
             return call.Post("/v1/execution/retry", {{"uid", call.Text("uid")}});
         }},
        {kWorkflowSkill,
         "enable_workflow",
         "Enable or disable a workflow. Returns its new state. A new workflow stays disabled until this is called or "
         "its "
         "JSON sets enabled to true.",
         {Needs("id", "Workflow id."), Needs("enabled", "true to enable, false to disable.", kBoolean)},
         EnableWorkflow},
        {kWorkflowSkill,
         "delete_workflow",
         AfterConfirmation("Delete a workflow permanently."),
         {Needs("id", "Workflow id.")},
         [](const Call& call) {
             return call.Post("/v1/workflow/delete", {{"ids", json::Array{call.Id("id", "invalid workflow id")}}});
         }},
        {kWorkflowSkill,
         "execute_workflow",
         "Run an enabled workflow.",
         {Needs("workflow_id", "Workflow id."), Takes("params", "JSON object of the workflow's input parameters.")},
         ExecuteWorkflow},
    };
}

}  // namespace agents
