#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/execute_workflow.h"
#include "agents/tools/platform/named_people.h"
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

// Whether the workflow is on, in the server's answer to a request for it. Null when that is a refusal.
json::Value SwitchIn(const std::string& answer) {
    const json::Value workflow = ResultIn(answer);
    const json::Value* const enabled = workflow.is_object() ? workflow.get_object().if_contains("enabled") : nullptr;
    return enabled ? *enabled : json::Value();
}

std::string NewState(const json::Value& id, const json::Value& enabled) {
    return json::Text({{"response", {{"id", id}, {"enabled", enabled}}}});
}

std::string EnableWorkflow(const Call& call) {
    const std::int64_t id = call.Id("id", "invalid workflow id");
    const bool wanted = call.Flag("enabled");
    std::string answer = call.Post("/v1/workflow/enabled", {{"id", id}, {"enabled", wanted}});
    return ResultIn(answer).is_null() ? answer : NewState(id, wanted);
}

std::string CreateWorkflow(const Call& call) {
    const std::string& document = call.Text("workflow_json");
    CheckNamedPeople(call, document);
    return call.Send({.method = "POST", .path = "/v1/workflow/create", .body = document});
}

// The route switches a workflow off whose document doesn't say whether it is on. A model that leaves this out wants no
// change.
std::string ModifyWorkflow(const Call& call) {
    std::string text = call.Text("workflow_json");
    CheckNamedPeople(call, text);
    json::Value document;
    try {
        document = json::Parse(text);
    } catch (const base::Error&) {
        // The server says what is wrong.
    }
    json::Object* const members = document.if_object();
    const json::Value* const named = members ? members->if_contains("workflowId") : nullptr;
    const json::Value id = named ? *named : json::Value();
    if (!id.is_null() && !members->contains("enabled")) {
        const std::string stored = call.Post("/v1/workflow/get", {{"id", id}});
        json::Value enabled = SwitchIn(stored);
        if (enabled.is_null()) return stored;
        members->emplace("enabled", std::move(enabled));
        text = json::Text(document);
    }
    const std::string answer = call.Send({.method = "POST", .path = "/v1/workflow/modify", .body = text});
    return id.is_null() || ResultIn(answer).is_null() ? answer : NewState(id, members->at("enabled"));
}

}  // namespace

std::vector<PlatformTool> WorkflowTools() {
    return {
        {kWorkflowSkill,
         "create_workflow",
         "Create a workflow. Read the workflow skill first. It is off unless its enabled is true. When a node uses "
         "agent-app or another agent node, tell the user that it can access local files and data.",
         {Needs("workflow_json")},
         CreateWorkflow},
        {kWorkflowSkill,
         "modify_workflow",
         "Replace a workflow: call get_workflow, change it, and send all of it with its workflowId. What get_workflow "
         "leaves out is at its default: leave it out, too. Then tell the user what has changed.",
         {Needs("workflow_json")},
         ModifyWorkflow},
        {kWorkflowSkill,
         "list_workflows",
         "List workflows.",
         {Takes("keyword"), Takes("limit", "Default 10.", kNumber)},
         [](const Call& call) {
             return call.Post(
                 "/v1/workflow/list",
                 {{"keyword", call.Text("keyword")}, {"limit", call.Limit(10)}, {"offset", 0}, {"enabled", -1}});
         }},
        {kWorkflowSkill,
         "get_workflow",
         "Get a workflow's document.",
         {Needs("id")},
         [](const Call& call) {
             return WithShortWorkflow(call.Post("/v1/workflow/get", {{"id", call.Id("id", "invalid workflow id")}}));
         }},
        {kWorkflowSkill,
         "get_workflow_version",
         "Show what somebody has changed in a workflow: how the current version differs from the one before.",
         {Needs("workflow_id")},
         GetWorkflowVersion},
        {kWorkflowSkill,
         "list_executions",
         "List runs of workflows.",
         {Takes("workflow_id", "Omit it for all."), Takes("status", "done, error, doing, todo, pause or stop."),
          Takes("limit", "Default 10.", kNumber)},
         ListExecutions},
        {kWorkflowSkill,
         "get_execution",
         "Get a run with each node's status, input, output and error.",
         {Needs("uid")},
         [](const Call& call) {
             return WithShortRun(call.Post("/v1/execution/get", {{"uid", call.Required("uid")}}));
         }},
        {kWorkflowSkill,
         "stop_execution",
         "Stop a run.",
         {Needs("uid")},
         [](const Call& call) {
             return call.Post("/v1/execution/stop", {{"uid", call.Text("uid")}});
         }},
        {kWorkflowSkill,
         "retry_execution",
         "Run it again with what its trigger brought. Returns at once.",
         {Needs("uid")},
         [](const Call& call) {
             return call.Post("/v1/execution/retry", {{"uid", call.Text("uid")}});
         }},
        {kWorkflowSkill,
         "enable_workflow",
         "Switch a workflow on or off. Returns its new state.",
         {Needs("id"), Needs("enabled", "", kBoolean)},
         EnableWorkflow},
        {kWorkflowSkill,
         "delete_workflow",
         AfterConfirmation("Delete a workflow."),
         {Needs("id")},
         [](const Call& call) {
             return call.Post("/v1/workflow/delete", {{"ids", json::Array{call.Id("id", "invalid workflow id")}}});
         }},
        {kWorkflowSkill,
         "execute_workflow",
         "Run a workflow that is on, and return its answer.{{#requires get_execution}} One that takes more than 30 s, "
         "as when it waits for a person, goes on: you get its uid for get_execution.{{/requires}}",
         {Needs("workflow_id"), Takes("params", "What its caller or trigger would send, as JSON.")},
         ExecuteWorkflow},
    };
}

}  // namespace agents
