#include "agents/tools/platform/execute_workflow.h"

#include <fmt/format.h>

#include <algorithm>

#include "workflows/workflow.h"

namespace agents {
namespace {

using std::chrono::milliseconds;

constexpr int kMaxDepth = 5;
constexpr milliseconds kFirstPause{5};
constexpr milliseconds kLongestPause{1000};

struct Started {
    bool sync = false;  // and already answered, with `body`
    std::string uid;
    std::string body;
};
BOOST_DESCRIBE_STRUCT(Started, (), (sync, uid, body))

struct State {
    std::string status;
};
BOOST_DESCRIBE_STRUCT(State, (), (status))

bool HasEnded(const std::string& status) {
    static constexpr std::string_view kEnds[] = {"done", "stop", "cancel", "error", "pause"};
    return std::ranges::find(kEnds, status) != std::end(kEnds);
}

std::int64_t WorkflowId(const std::string& text) {
    const auto id = LeadingNumber(text);
    if (!id) base::ThrowInvalid(fmt::format("invalid workflow_id: cannot parse '{}' as workflow id", text));
    if (*id <= 0) base::ThrowInvalid("invalid workflow_id: workflow_id must be positive");
    return *id;
}

// Most runs end within milliseconds; a person may take days over others.
std::string WaitForEnd(const PlatformCall& call, const std::string& uid) {
    for (milliseconds pause = kFirstPause;; pause = std::min(pause * 2, kLongestPause)) {
        std::string answer = call.Post("/v1/execution/result", {{"uid", uid}});
        const json::Value result = ResultIn(answer);
        if (result.is_null() || HasEnded(json::To<State>(result).status)) return answer;
        call.Sleep(pause);
    }
}

}  // namespace

void CheckMayStart(const ToolContext& context) {
    if (!context.mayWrite) throw base::Error(base::codes::kPermissionDenied);
    CheckDepth(context);
}

void CheckDepth(const ToolContext& context) {
    if (context.node.depth >= kMaxDepth)
        base::ThrowInvalid(fmt::format("more than {} agents have started each other's workflows in a row", kMaxDepth));
}

std::string ExecuteWorkflow(const PlatformCall& call) {
    const std::int64_t id = WorkflowId(call.Required("workflow_id"));
    const HostNode& node = call.Context().node;
    if (node.workflows && std::ranges::find(*node.workflows, id) == node.workflows->end())
        base::ThrowInvalid(fmt::format("workflow {} is none of those that you may run", id));
    CheckMayStart(call.Context());
    const std::string& params = call.Text("params");
    std::string answer = call.Send({.method = "POST",
                                    .path = "/v1/workflow/run",
                                    .body = json::Text({{"id", id}, {"data", params.empty() ? "{}" : params}}),
                                    .timeout = PlatformCall::kNoTimeout});
    const auto started = json::To<Started>(ResultIn(answer));
    if (started.sync) return started.body.empty() ? answer : started.body;
    return started.uid.empty() ? answer : WaitForEnd(call, started.uid);
}

std::string WorkflowAgentToolsPrompt(const std::vector<workflows::WorkflowInterface>& workflows) {
    std::string text = "These workflows are enabled as tools. Run one with execute_workflow.\n\n";
    int number = 0;
    for (const workflows::WorkflowInterface& workflow : workflows) {
        text += fmt::format("{}. **{}** (workflow_id: {})\n   Description: {}\n", ++number, workflow.name, workflow.id,
                            workflow.desc.empty() ? "No description" : workflow.desc);
        if (!workflow.inputSchema.empty()) text += fmt::format("   Input Schema: {}\n", workflow.inputSchema);
        if (!workflow.outputSchema.empty()) text += fmt::format("   Output Schema: {}\n", workflow.outputSchema);
        text += '\n';
    }
    return text +
           "IMPORTANT: Only run the workflows listed above. Pass params as a JSON string that matches the Input "
           "Schema.";
}

}  // namespace agents
