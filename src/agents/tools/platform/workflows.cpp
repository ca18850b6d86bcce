/*
 * Lets a model create, replace, list, run and switch workflows, and follow, stop or repeat their
 * runs. Most tools pass their parameters to one path of the server and trim the answer for the
 * model. Replacing takes more: ModifyWorkflow fetches the stored document, checks names against
 * it, and sends the version this conversation has seen, so that the server can refuse a document
 * that would undo somebody's work. WithChanges then turns such a refusal into an account of what
 * has changed.
 */
#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/execute_workflow.h"
#include "agents/tools/platform/named_things.h"
#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"
#include "agents/tools/platform/short_documents.h"
#include "agents/tools/platform/workflow_changes.h"
#include "base/changed.h"

namespace agents {
namespace {

using Call = PlatformCall;

// Lists runs, of one workflow or of all. The status is checked here, so that the model gets the
// words it can use instead of an answer it has to interpret.
std::string ListExecutions(const Call& call) {
    // The empty one stands for a parameter left out, which has to pass the check as well.
    static constexpr std::string_view kStatuses[] = {"", "todo", "doing", "pause", "done", "error", "stop"};
    const std::string& status = call.Text("status");
    if (std::ranges::find(kStatuses, status) == std::end(kStatuses))
        base::ThrowInvalid(fmt::format("unknown status: {}. Use done, error, doing, todo, pause, or stop", status));
    // 0 stands for all workflows. Id is called only when there is something to read, as it rejects
    // what isn't a number.
    const std::int64_t workflow =
        call.Text("workflow_id").empty() ? 0 : call.Id("workflow_id", "workflow_id must be a number, not a name");
    // The server takes a list of statuses. Without one, the list holds an empty text and isn't
    // itself empty.
    const std::string answer = call.Post("/v1/execution/list", {{"workflowId", workflow},
                                                                {"status", json::Array{json::Value(status)}},
                                                                {"limit", call.Limit(10)},
                                                                {"offset", 0}});
    json::Value result = ResultIn(answer);
    json::Object* const members = result.if_object();
    json::Value* const list = members ? members->if_contains("list") : nullptr;
    // Refusals and answers of another shape go back untouched.
    if (!list || !list->is_array()) return answer;
    // It isn't about the workflow as it is now, and a model would take it for that.
    for (json::Value& run : list->get_array())
        if (run.is_object()) run.get_object().erase("enabled");
    // The member was erased from the parsed copy, so the text has to be made from that.
    return json::Text({{"response", std::move(result)}});
}

// Finds out which workflow a document replaces. 0 means that it names none, which ModifyWorkflow
// relies on.
struct Named {
    std::int64_t workflowId = 0;
};
BOOST_DESCRIBE_STRUCT(Named, (), (workflowId))

struct State {
    // The part of a saved workflow that the model is told about, in place of the whole document it
    // has just sent.
    std::int64_t currentVersion = 0;
    bool enabled = false;
};
BOOST_DESCRIBE_STRUCT(State, (), (currentVersion, enabled))

std::string EnableWorkflow(const Call& call) {
    // Both parameters are read before the request, so a bad one leaves the switch as it was.
    const std::int64_t id = call.Id("id", "invalid workflow id");
    const bool wanted = call.Flag("enabled");
    std::string answer = call.Post("/v1/workflow/enabled", {{"id", id}, {"enabled", wanted}});
    // Once the server has accepted, the state asked for is the new state, and that is all that is
    // returned. A refusal goes back as it is.
    return ResultIn(answer).is_null() ? answer : json::Text({{"response", {{"id", id}, {"enabled", wanted}}}});
}

// What the run has already done is done once more, such as a payment.
std::string RetryExecution(const Call& call) {
    const json::Object run{{"uid", call.Text("uid")}};
    // Without confirmed, or with false, the run isn't started again. The test for empty text comes
    // first, so that Flag is asked only when there is something to read.
    if (!call.Text("confirmed").empty() && call.Flag("confirmed")) return call.Post("/v1/execution/retry", run);
    // This path only reports what a retry would repeat. The model gets that list, and a second
    // call with confirmed does the work.
    std::string answer = call.Post("/v1/execution/repetition", run);
    json::Value result = ResultIn(answer);
    // A refusal must not get the note, which would speak of nodes that aren't listed.
    if (result.is_null()) return answer;
    result.get_object()["note"] =
        "Nothing was started yet. The nodes in worked would do their work a second time, also those that have failed "
        "after a part of it. If that is right, call this again with confirmed.";
    return json::Text({{"response", std::move(result)}});
}

// Null when it is none: then the server says what is wrong.
json::Value DocumentIn(const std::string& text) {
    // Broken JSON and valid JSON that isn't an object, such as [1] or 5, both give null. The
    // callers then send the text on as they got it.
    try {
        json::Value document = json::Parse(text);
        if (document.is_object()) return document;
    } catch (const base::Error&) {
    }
    return nullptr;
}

std::string CreateWorkflow(const Call& call) {
    // A copy, as it is replaced below when a member is added to the document.
    std::string text = call.Text("workflow_json");
    json::Value document = DocumentIn(text);
    if (!document.is_null()) {
        // There is no stored document to hand over yet, unlike in ModifyWorkflow. It comes before
        // the request, so a name that fails the check creates nothing.
        CheckNames(call, document, {});
        // Else nobody could look up what has failed.
        if (document.get_object().emplace("storeInDb", true).second) text = json::Text(document);
    }
    // The text is the model's own unless storeInDb was added. A document that already has that
    // member, even as false, is sent word for word.
    return call.WithLinks(call.Send({.method = "POST", .path = "/v1/workflow/create", .body = text}), "triggerUrl");
}

// Tells what the document lacks that somebody else has saved meanwhile.
std::string WithChanges(const Call& call, const std::string& refusal, std::int64_t id, std::int64_t version) {
    // Looks for the code in the raw text, so it has to be written just so, without a space after
    // the colon. Refusals for other reasons go back unchanged.
    if (refusal.find(fmt::format(R"("code":"{}")", base::kChanged)) == refusal.npos) return refusal;
    // Version 0 is what SeenVersions gives for a workflow that hasn't been read here. Then nothing
    // was last seen, and the wording has to differ.
    const std::string_view why = version > 0 ? "Somebody has changed the workflow since you last saw it"
                                             : "You haven't read the workflow in this conversation";
    json::Object error{{"code", base::kChanged},
                       {"message", fmt::format("{}, and your document would undo what others have made of it. Call "
                                               "get_workflow, make your change there, and send that.",
                                               why)}};
    // The refusal is complete without this. When the versions can't be compared, the message alone
    // tells the model what to do.
    if (json::Value changes = ChangesSince(call, id, version); !changes.is_null())
        error.emplace("changes", std::move(changes));
    return json::Text({{"response", {{"error", std::move(error)}}}});
}

// The document comes from the version that this conversation has seen last. It may be old in what it says of the
// switch, too, so that is left alone.
std::string ModifyWorkflow(const Call& call) {
    // Replaces a workflow in a fixed order: find the id, fetch what is stored, check the names,
    // set the version, send. The answer is made up of the few things that the model couldn't know
    // from its own document.
    const std::string& text = call.Text("workflow_json");
    // Null for text that isn't an object. The id is then 0, and the two checks for 0 below tell
    // this case from a document that lacks its workflowId.
    json::Value document = DocumentIn(text);
    // As the server reads it, whatever the case of its name.
    const std::int64_t id = json::To<Named>(document).workflowId;
    if (id == 0 && !document.is_null())
        base::ThrowInvalid(
            "workflow_json needs the workflowId of the workflow that it replaces, as get_workflow names it");
    // Only unreadable text gets here. It is sent as it is, so that the server explains what is
    // wrong with it.
    if (id == 0) return call.Send({.method = "POST", .path = "/v1/workflow/modify", .body = text});

    // Needed for the names and for storeInDb. Its version isn't used: it is the newest by nature,
    // and sending it would hide that somebody has saved meanwhile.
    const std::string stored = call.Post("/v1/workflow/get", {{"id", id}});
    const json::Value now = ResultIn(stored);
    // Nothing to replace, or no access to it: the server's answer says which.
    if (now.is_null()) return stored;
    CheckNames(call, document, now);
    const std::int64_t version = call.Context().seen->OfWorkflow(id);
    json::Object& members = document.get_object();
    // Overwrites whatever version the document claims. If the conversation saw version 3 and the
    // document says 5, then 3 is sent.
    members["version"] = version;
    // create_workflow sets it, too.
    const json::Value* const stores = now.get_object().if_contains("storeInDb");
    // A document that leaves it out keeps the stored setting, and one that names it decides for
    // itself.
    if (stores && !json::Find(members, "storeInDb")) members.emplace("storeInDb", *stores);
    // Made from the document after the two members were set. The model's own text has neither
    // change and mustn't be sent here.
    const std::string answer =
        call.Send({.method = "POST", .path = "/v1/workflow/modify", .body = json::Text(document)});
    const json::Value result = ResultIn(answer);
    // Any refusal comes this way. WithChanges sorts out the one that is about the version.
    if (result.is_null()) return WithChanges(call, answer, id, version);
    const auto saved = json::To<State>(result);
    // The switch as the server has it after saving, which may differ from what the document says.
    json::Object state{{"id", id}, {"enabled", saved.enabled}};
    const json::Value* const wanted = json::Find(members, "enabled");
    // If the document says true and the workflow is still off, the model would otherwise tell the
    // user that it is on. A document without enabled gets no note.
    if (wanted && *wanted != json::Value(saved.enabled))
        state.emplace("note", "Only enable_workflow turns the switch.");
    // Passed on when the server names any, since the model can't see this from its own document.
    if (const json::Value* const lost = json::Find(result.get_object(), "lostTools")) state.emplace("lostTools", *lost);
    state.emplace("currentVersion", saved.currentVersion);  // at the end, as SeenVersions reads it
    return json::Text({{"response", std::move(state)}});
}

}  // namespace

// The texts are written for the model. Parts between {{#requires ...}} and {{/requires}} speak of
// another tool, so its name there has to match the one it is listed under.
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
         "leaves out is at its default: leave it out, too. It stays on or off as it is. Then tell the user what has "
         "changed.",
         {Needs("workflow_json")},
         ModifyWorkflow},
        {kWorkflowSkill,
         "list_workflows",
         "List workflows.",
         {Takes("keyword"), Takes("limit", "Default 10.", kNumber)},
         [](const Call& call) {
             // A fixed offset of 0 means that a higher limit or a keyword is the way to reach
             // further workflows.
             const std::string answer = call.Post(
                 "/v1/workflow/list",
                 {{"keyword", call.Text("keyword")}, {"limit", call.Limit(10)}, {"offset", 0}, {"enabled", -1}});
             // Where there is an address, it is the same one, as only the server itself knows it. Else it is the words
             // that start the workflow.
             const auto drop_address = [](json::Object& workflow) {
                 // if_contains gives null for a missing member, so an entry without an address
                 // keeps its token, as one with an empty address does.
                 const json::Value* const url = workflow.if_contains("triggerUrl");
                 if (url && *url != "") workflow.erase("triggerToken");
             };
             // The tokens go first, while the addresses are still as the server wrote them.
             // WithLinks then works on that shorter answer.
             return call.WithLinks(WithEachEntry(answer, drop_address), "triggerUrl");
         }},
        {kWorkflowSkill,
         "get_workflow",
         "Get a workflow's document.",
         {Needs("id")},
         [](const Call& call) {
             // What is left out here may be left out in modify_workflow, too, so the model can
             // send back what it got with its change made.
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
             // A run holds the input and output of its nodes, so it is shortened before the model
             // reads it.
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
         "Run it again from the first node, with what its trigger brought. Returns at once. Without confirmed, it only "
         "lists the nodes that have already worked.{{#requires ask_followup_question}} Ask the user before you repeat "
         "them.{{/requires}}",
         {Needs("uid"), Takes("confirmed", "", kBoolean)},
         RetryExecution},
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
             // The server deletes a list of workflows. One id is taken, so that a confirmation
             // covers one workflow.
             return call.Post("/v1/workflow/delete", {{"ids", json::Array{call.Id("id", "invalid workflow id")}}});
         }},
        {kWorkflowSkill,
         "execute_workflow",
         "Run a workflow that is on, and return its answer.{{#requires get_execution}} One that waits for "
         "people, or takes more than 30 s, goes on: you get its uid for get_execution.{{/requires}}",
         {Needs("workflow_id"), Takes("params", "What its caller or trigger would send, as JSON.")},
         ExecuteWorkflow},
    };
}

}  // namespace agents
