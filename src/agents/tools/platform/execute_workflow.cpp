#include "agents/tools/platform/execute_workflow.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "agents/tools/platform/short_documents.h"
#include "workflows/workflow.h"

namespace agents {
namespace {

using std::chrono::milliseconds;

constexpr int kMaxDepth = 5;
constexpr milliseconds kFirstPause{5};
constexpr milliseconds kLongestPause{1000};
constexpr std::string_view kGoesOn =
    "The run goes on. It may wait for a person: tell the user so. Look at it with get_execution when you need its "
    "result.";
constexpr std::string_view kUnclear =
    "The server can't tell at the moment how the run stands. Look at it with get_execution before you start another "
    "one.";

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

// The database may be away for a while. The run goes on, and whoever hears that it has failed starts it anew.
bool IsUnclear(const std::string& answer) {
    return answer.find(fmt::format(R"("code":"{}")", base::codes::kInternal)) != answer.npos;
}

std::int64_t WorkflowId(const std::string& text) {
    const auto id = LeadingNumber(text);
    if (!id) base::ThrowInvalid(fmt::format("invalid workflow_id: cannot parse '{}' as workflow id", text));
    if (*id <= 0) base::ThrowInvalid("invalid workflow_id: workflow_id must be positive");
    return *id;
}

// Which nodes have failed, and why: for the workflow's author, whose caller only hears that it has.
std::string FailureOf(const PlatformCall& call, const std::string& uid, const std::string& answer) {
    const json::Value run = ResultIn(WithShortRun(call.Post("/v1/execution/get", {{"uid", uid}, {"latest", true}})));
    if (!run.is_object()) return answer;
    json::Object failure{{"uid", uid}, {"status", "error"}};
    json::Array nodes;
    for (const json::Value& node : run.at("apps").as_array()) {
        const json::Value* const step = node.as_object().if_contains("runtime");
        const json::Value* const error = step ? step->as_object().if_contains("error") : nullptr;
        if (error) nodes.push_back({{"instId", node.at("instId")}, {"error", *error}});
    }
    if (!nodes.empty()) failure.emplace("failed", std::move(nodes));
    else if (const json::Value* reason = run.get_object().if_contains("failure")) failure.emplace("failure", *reason);
    return json::Text({{"response", std::move(failure)}});
}

// Most runs end within milliseconds; a person may take days over others. An agent that can look at the run again is
// free to go on before.
std::string WaitForEnd(const PlatformCall& call, const std::string& uid) {
    const bool reads_runs = call.Context().readsRuns;
    const auto late = std::chrono::steady_clock::now() + call.Context().patience;
    for (milliseconds pause = kFirstPause;; pause = std::min(pause * 2, kLongestPause)) {
        std::string answer = call.Post("/v1/execution/result", {{"uid", uid}});
        const json::Value result = ResultIn(answer);
        const bool is_unclear = result.is_null() && IsUnclear(answer);
        if (result.is_null() && !is_unclear) return answer;
        const std::string status = is_unclear ? "unknown" : json::To<State>(result).status;
        if (status == "error" && reads_runs) return FailureOf(call, uid, answer);
        if (HasEnded(status)) return answer;
        if (reads_runs && std::chrono::steady_clock::now() > late)
            return json::Text(
                {{"response", {{"uid", uid}, {"status", status}, {"note", is_unclear ? kUnclear : kGoesOn}}}});
        call.Sleep(pause);
    }
}

// The answer of a published workflow only names the run that has failed.
std::string AnswerOf(const PlatformCall& call, const std::string& body) {
    static const RE2 kFailed(R"("message":"execution (\w+) failed")");
    std::string uid;
    if (!call.Context().readsRuns || !RE2::PartialMatch(body, kFailed, &uid)) return body;
    return FailureOf(call, uid, body);
}

// Some triggers bring plain texts, such as messages of a queue. But in a broken object the nodes would find nothing,
// and the run would end as if all were well.
std::string Params(const PlatformCall& call) {
    const std::string& text = call.Text("params");
    if (text.empty()) return "{}";
    try {
        if (text.starts_with('{')) json::Parse(text);
    } catch (const base::Error& error) {
        base::ThrowInvalid(fmt::format("params is not valid JSON: {}", error.what()));
    }
    return text;
}

}  // namespace

void CheckMayStart(const ToolContext& context) {
    if (!context.reach.mayWrite) throw base::Error(base::codes::kPermissionDenied);
    CheckDepth(context);
}

void CheckDepth(const ToolContext& context) {
    if (context.node.depth >= kMaxDepth)
        base::ThrowInvalid(fmt::format("more than {} agents have started each other's workflows in a row", kMaxDepth));
}

std::string ExecuteWorkflow(const PlatformCall& call) {
    const std::int64_t id = WorkflowId(call.Required("workflow_id"));
    call.Context().reach.CheckWorkflow(id);
    CheckMayStart(call.Context());
    std::string answer = call.Send({.method = "POST",
                                    .path = "/v1/workflow/run",
                                    .body = json::Text({{"id", id}, {"data", Params(call)}}),
                                    .timeout = PlatformCall::kNoTimeout});
    const auto started = json::To<Started>(ResultIn(answer));
    if (started.sync) return started.body.empty() ? answer : AnswerOf(call, started.body);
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
