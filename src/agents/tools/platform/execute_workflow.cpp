/*
 * Starts a workflow for an agent and makes one answer of its run. ExecuteWorkflow checks id,
 * reach, rights, depth and params before anything starts. RunToEnd then posts the start, and takes
 * the answer that came with it or lets WaitForEnd ask until the run ends. If the context says that
 * the agent can read runs, the answer also tells which nodes failed, and the wait may end early
 * with a note. Nothing here ends a run that has started, so the texts warn against starting it
 * twice.
 */
#include "agents/tools/platform/execute_workflow.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "agents/tools/platform/short_documents.h"
#include "base/backoff.h"
#include "workflows/document/node_types.h"
#include "workflows/workflow.h"

namespace agents {
namespace {

using std::chrono::milliseconds;

// Depths 0 to 4 may start a workflow; 5 is refused.
constexpr int kMaxDepth = 5;
constexpr milliseconds kFirstPause{5};
constexpr milliseconds kLongestPause{1000};
// Compared with the length of the current pause, not with the time since the start.
constexpr milliseconds kFirstLook{50};  // most runs have ended by then
constexpr std::string_view kGoesOn = "The run goes on. Look at it with get_execution when you need its result.";
constexpr std::string_view kAsks =
    "The run waits for people at {}, and goes on when they have answered: tell the user so. Look at it with "
    "get_execution when you need its result.";
constexpr std::string_view kWentOn = "The workflow went on after these failures, as their nodes say.";
constexpr std::string_view kUnclear =
    "The server can't tell at the moment how the run stands. Look at it with get_execution before you start another "
    "one.";
constexpr std::string_view kStopped =
    "the agent was stopped before the workflow had ended. The run may go on: find out before you start another one";

// The start's reply: either the run is over and `body` has its answer, or `uid` names a run to
// wait for.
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
    // "pause" is among them, so nobody waits for a paused run. "doing" and the "unknown" of
    // WaitForEnd are not.
    static constexpr std::string_view kEnds[] = {"done", "stop", "cancel", "error", "pause"};
    return std::ranges::find(kEnds, status) != std::end(kEnds);
}

// The database may be away for a while. The run goes on, and whoever hears that it has failed starts it anew.
bool IsUnclear(const std::string& answer) {
    // Searches the raw text, without blanks around the colon, because an answer with an error has
    // no result to look into.
    return answer.find(fmt::format(R"("code":"{}")", base::codes::kInternal)) != answer.npos;
}

std::int64_t WorkflowId(const std::string& text) {
    const auto id = WholeNumber(text);
    // "12a" fails here, while 0 is a number and fails at the next check.
    if (!id) base::ThrowInvalid(fmt::format("invalid workflow_id: cannot parse '{}' as workflow id", text));
    if (*id <= 0) base::ThrowInvalid("invalid workflow_id: workflow_id must be positive");
    return *id;
}

// The run for its author, whose caller learns less of it. Null when it can't be read any more.
json::Value RunOf(const PlatformCall& call, const std::string& uid) {
    const json::Value run = ResultIn(WithShortRun(call.Post("/v1/execution/get", {{"uid", uid}, {"latest", true}})));
    const json::Object* const members = run.if_object();
    // Both members are required, because the callers read them with at(), which throws when one is
    // missing.
    return members && members->contains("apps") && members->contains("status") ? run : json::Value();
}

// Null when the node has no runtime, or its runtime lacks the member. The pointer leads into
// `node` and lives no longer than it.
const json::Value* StepIn(const json::Value& node, std::string_view member) {
    const json::Value* const step = node.as_object().if_contains("runtime");
    return step ? step->as_object().if_contains(member) : nullptr;
}

// Which nodes have failed, and why. The run may have gone on in spite of that.
json::Array FailedNodes(const json::Value& run) {
    json::Array nodes;
    for (const json::Value& node : run.at("apps").as_array())
        if (const json::Value* const error = StepIn(node, "error"))
            nodes.push_back({{"instId", node.at("instId")}, {"error", *error}});
        else if (const json::Value* const earlier = StepIn(node, "earlierError"))
            nodes.push_back({{"instId", node.at("instId")}, {"error", *earlier}, {"when", "in an earlier pass"}});
    return nodes;
}

// A run may have answered its caller before it failed.
std::string FailureOf(const std::string& uid, const json::Value& run, const json::Object& result) {
    json::Object failure{{"uid", uid}, {"status", "error"}};
    // An output that the caller got before the failure is kept; an empty one would say nothing.
    if (const json::Value* output = result.if_contains("output"); output && *output != "")
        failure.emplace("output", *output);
    // The nodes' errors say more than the run's own reason, which is given only when no node has
    // one.
    if (json::Array nodes = FailedNodes(run); !nodes.empty()) failure.emplace("failed", std::move(nodes));
    else if (const json::Value* reason = run.get_object().if_contains("failure")) failure.emplace("failure", *reason);
    return json::Text({{"response", std::move(failure)}});
}

// How a run has ended, with the nodes that have failed in it. `answer` is what its caller gets.
std::string EndOf(const PlatformCall& call, const std::string& uid, json::Object result, const std::string& answer) {
    const json::Value run = RunOf(call, uid);
    // The run is an extra request. If it can't be read, the answer is still worth giving.
    if (run.is_null()) return answer;
    const json::Value& status = run.at("status");
    // The run's own status counts, not that in `result`, which may say "done" for a run that
    // failed after it had answered.
    if (status == "error") return FailureOf(uid, run, result);
    json::Array failed = FailedNodes(run);
    // Only a finished run with failed nodes gets the note. One that was stopped or paused keeps
    // its plain answer.
    if (failed.empty() || status != "done") return answer;
    result["failed"] = std::move(failed);
    result["note"] = kWentOn;
    return json::Text({{"response", std::move(result)}});
}

// The names of the nodes at which it waits for people, if nothing else is at work in it.
std::vector<std::string> AskingNodes(const PlatformCall& call, const std::string& uid) {
    std::vector<std::string> names;
    const json::Value run = RunOf(call, uid);
    if (run.is_null()) return names;
    for (const json::Value& node : run.at("apps").as_array()) {
        const json::Value* const status = StepIn(node, "status");
        // Nodes that have ended or not begun don't matter here.
        if (!status || (*status != "doing" && *status != "todo")) continue;
        // One node at work that asks nobody is enough for an empty list, even if names were
        // already collected: the run can still move by itself.
        if (call.Types().Traits(json::To<std::string>(node.at("template"))).remark != "asks-people") return {};
        const json::Value* const name = node.as_object().if_contains("name");
        // As JSON text, so the name stands in quotes within the note. A node without a name goes
        // by its instId.
        names.push_back(json::Text(name ? *name : node.at("instId")));
    }
    return names;
}

// The answer for a run that hasn't ended; with its uid the agent can look at it later.
std::string GoingOn(const std::string& uid, const std::string& status, std::string_view note) {
    return json::Text({{"response", {{"uid", uid}, {"status", status}, {"note", note}}}});
}

// Most runs end within milliseconds; a person may take days over others. An agent that can look at the run again is
// free to go on before.
std::string WaitForEnd(const PlatformCall& call, const std::string& uid) {
    const bool reads_runs = call.Context().readsRuns;
    // The steady clock isn't moved when the system's time is set.
    const auto late = std::chrono::steady_clock::now() + call.Context().patience;
    base::Backoff backoff(kFirstPause, kLongestPause);
    while (true) {
        // Taken before the request, since its length also decides below whether to look at the
        // nodes.
        const auto pause = backoff.Next();
        std::string answer = call.Post("/v1/execution/result", {{"uid", uid}});
        const json::Value result = ResultIn(answer);
        const bool is_unclear = result.is_null() && IsUnclear(answer);
        // An error other than an internal one won't pass by waiting, so the model gets it at once.
        if (result.is_null() && !is_unclear) return answer;
        // "unknown" is no end, so the loop outlasts a spell of internal errors.
        const std::string status = is_unclear ? "unknown" : json::To<State>(result).status;
        if (HasEnded(status)) return reads_runs ? EndOf(call, uid, result.get_object(), answer) : answer;
        // The look costs another request, so it waits until the pauses exceed 50 ms. It comes
        // before the check of patience, as its note says more.
        if (reads_runs && !is_unclear && pause > kFirstLook)
            if (const auto asking = AskingNodes(call, uid); !asking.empty())
                return GoingOn(uid, status, fmt::format(kAsks, fmt::join(asking, ", ")));
        // An agent that can't read runs never leaves here, because it couldn't get the result
        // later.
        if (reads_runs && std::chrono::steady_clock::now() > late)
            return GoingOn(uid, status, is_unclear ? kUnclear : kGoesOn);
        call.Sleep(pause);
    }
}

// What a published workflow has answered.
std::string AnswerOf(const PlatformCall& call, const Started& run) {
    // Without a uid there is no run to look at, and an agent that can't read runs gets just the
    // body.
    if (!call.Context().readsRuns || run.uid.empty()) return run.body;
    // A refusal is no output of the workflow. It is blanked here, so FailureOf leaves it out,
    // while EndOf still returns it whole when the run has nothing to add.
    const bool is_refusal = run.body.starts_with(R"({"response":{"error":)");
    return EndOf(call, run.uid, {{"uid", run.uid}, {"status", "done"}, {"output", is_refusal ? "" : run.body}},
                 run.body);
}

// Some triggers bring plain texts, such as messages of a queue. But in a broken object the nodes would find nothing,
// and the run would end as if all were well.
std::string Params(const PlatformCall& call) {
    const std::string& text = call.Text("params");
    if (text.empty()) return "{}";
    try {
        // Parsed only as a check; the text goes on unchanged. "hello" passes, while {"a": is
        // refused.
        if (text.starts_with('{')) json::Parse(text);
    } catch (const base::Error& error) {
        base::ThrowInvalid(fmt::format("params is not valid JSON: {}", error.what()));
    }
    return text;
}

std::string RunToEnd(const PlatformCall& call, std::int64_t id, const std::string& data) {
    // A run that answers at once does so only at its end, which may take long, hence no timeout.
    std::string answer = call.Send({.method = "POST",
                                    .path = "/v1/workflow/run",
                                    .body = json::Text({{"id", id}, {"data", data}}),
                                    .timeout = PlatformCall::kNoTimeout});
    const auto started = json::To<Started>(ResultIn(answer));
    // A sync reply with an empty body is passed on as the server sent it.
    if (started.sync) return started.body.empty() ? answer : AnswerOf(call, started);
    // Without a uid no run is known to wait for, as when the start was refused.
    return started.uid.empty() ? answer : WaitForEnd(call, started.uid);
}

}  // namespace

void CheckMayStart(const ToolContext& context) {
    // Starting a workflow needs the right to write, and this is told before the depth is looked
    // at.
    if (!context.reach.mayWrite) throw base::Error(base::codes::kPermissionDenied);
    CheckDepth(context);
}

void CheckDepth(const ToolContext& context) {
    if (context.node.depth >= kMaxDepth)
        base::ThrowInvalid(fmt::format("more than {} agents have started each other's workflows in a row", kMaxDepth));
}

std::string ExecuteWorkflow(const PlatformCall& call) {
    const std::int64_t id = WorkflowId(call.Required("workflow_id"));
    // The checks come before the params are read, so a caller without access hears of that first.
    call.Context().reach.CheckWorkflow(id);
    CheckMayStart(call.Context());
    const std::string data = Params(call);
    try {
        return RunToEnd(call, id, data);
    } catch (const base::Error&) {
        // After a stop, whatever error broke off the wait is replaced by the warning that the run
        // may go on. Other errors pass unchanged.
        if (!call.Context().stop.stop_requested()) throw;
        base::ThrowInternal(std::string(kStopped));
    }
}

std::string WorkflowAgentToolsPrompt(const std::vector<workflows::WorkflowInterface>& workflows) {
    std::string text = "These workflows are enabled as tools. Run one with execute_workflow.\n\n";
    int number = 0;
    for (const workflows::WorkflowInterface& workflow : workflows) {
        // The list's number is only for reading; execute_workflow takes the workflow_id beside it.
        text += fmt::format("{}. **{}** (workflow_id: {})\n   Description: {}\n", ++number, workflow.name, workflow.id,
                            workflow.desc.empty() ? "No description" : workflow.desc);
        // A schema that is empty gets no line, so the model isn't shown a blank one.
        if (!workflow.inputSchema.empty()) text += fmt::format("   Input Schema: {}\n", workflow.inputSchema);
        if (!workflow.outputSchema.empty()) text += fmt::format("   Output Schema: {}\n", workflow.outputSchema);
        text += '\n';
    }
    return text +
           "IMPORTANT: Only run the workflows listed above. Pass params as a JSON string that matches the Input "
           "Schema.";
}

}  // namespace agents
