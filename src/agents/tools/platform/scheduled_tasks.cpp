#include <algorithm>

#include "agents/tools/platform/platform_tool.h"
#include "base/text/values.h"

namespace agents {
namespace {

using Call = PlatformCall;

constexpr const char* kTasks = "/v1/agent/scheduled-tasks";

std::string PathOf(const Call& call, const char* what = "") {
    const std::string& uid = call.Text("uid");
    if (uid.empty() || uid.find_first_not_of("0123456789") != uid.npos) base::ThrowInvalid("invalid or missing uid");
    return kTasks + ("/" + uid) + what;
}

std::string PageSize(const Call& call) { return std::to_string(std::min(call.Limit(20), std::int64_t{200})); }

}  // namespace

std::vector<PlatformTool> ScheduledTaskTools() {
    const Param uid = Needs("uid", "Scheduled task uid.");
    const Param limit = Takes("limit", "Maximum number of results. Default 20, max 200.", kNumber);
    return {
        {kPlatformSkill,
         "list_scheduled_tasks",
         "List agent scheduled tasks of the current project. Each item shows the bound agent, schedule text, next and "
         "last run time, and last status.",
         {Takes("keyword", "Search keyword for the task name."),
          Takes("status", "Status filter: enabled, paused, or finished."),
          Takes("agent_uid", "Only list tasks bound to this agent uid."), limit},
         [](const Call& call) {
             return call.Send({.method = "GET",
                               .path = kTasks,
                               .query = {{"page", "1"},
                                         {"pageSize", PageSize(call)},
                                         {"keyword", call.Text("keyword")},
                                         {"status", call.Text("status")},
                                         {"agentUid", call.Text("agent_uid")}}});
         }},
        {kPlatformSkill,
         "get_scheduled_task",
         "Get one agent scheduled task: bound agent, prompt, schedule rule, next and last run time, last status, and "
         "bound session uid.",
         {Needs("uid", "Scheduled task uid from list_scheduled_tasks.")},
         [](const Call& call) { return call.Send({.method = "GET", .path = PathOf(call)}); }},
        {kPlatformSkill,
         "create_scheduled_task",
         "Create an agent scheduled task. Read the platform skill for the task_json shape; name, agentUid, and "
         "taskPrompt are required. The task is enabled immediately and gets its own session.",
         {Needs("task_json",
                "Scheduled task JSON. name, agentUid, and taskPrompt are required; scheduleType and its fields define "
                "when it runs.",
                kObject)},
         [](const Call& call) {
             return call.Send({.method = "POST",
                               .path = kTasks,
                               .body = call.Document("task_json", {"name", "agentUid", "taskPrompt"})});
         }},
        {kPlatformSkill,
         "modify_scheduled_task",
         "Replace a scheduled task. Call get_scheduled_task first, then send the full task_json; fields you omit are "
         "reset to empty. After success, show a change comparison.",
         {uid, Needs("task_json", "Full scheduled task JSON, same shape as create_scheduled_task.", kObject)},
         [](const Call& call) {
             return call.Send({.method = "PUT",
                               .path = PathOf(call),
                               .body = call.Document("task_json", {"name", "agentUid", "taskPrompt"})});
         }},
        {kPlatformSkill,
         "enable_scheduled_task",
         "Enable or disable a scheduled task. Disabling clears its next run time; enabling reschedules from now.",
         {uid, Needs("enabled", "true to enable, false to pause.", kBoolean)},
         [](const Call& call) {
             return call.Send({.method = "PUT",
                               .path = PathOf(call, "/enable"),
                               .body = json::Text({{"enabled", call.Flag("enabled")}})});
         }},
        {kPlatformSkill,
         "delete_scheduled_task",
         AfterConfirmation("Delete a scheduled task permanently. Its sessions stay."),
         {uid},
         [](const Call& call) { return call.Send({.method = "DELETE", .path = PathOf(call)}); }},
        {kPlatformSkill,
         "run_scheduled_task",
         "Run a scheduled task once immediately without changing its schedule. Returns the session uid of this run.",
         {uid},
         [](const Call& call) { return call.Send({.method = "POST", .path = PathOf(call, "/run")}); }},
        {kPlatformSkill,
         "list_scheduled_task_runs",
         "List recent runs of a scheduled task: trigger (schedule or manual), status, error, and timing.",
         {uid, limit},
         [](const Call& call) {
             return call.Send({.method = "GET",
                               .path = PathOf(call, "/runs"),
                               .query = {{"page", "1"}, {"pageSize", PageSize(call)}}});
         }},
    };
}

}  // namespace agents
