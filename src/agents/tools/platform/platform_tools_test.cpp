/*
 * Drives the registered platform tools with JSON arguments and checks the requests they send and
 * the text that the model gets back. Peer takes the server's place: it notes each request as one
 * line and hands out queued answers in order. The fixture's Call clears the notes, runs the tool
 * and records the observation in SeenVersions, so that a version read by one call counts in the
 * next. Answers therefore have to be queued before the call that uses them, one for each request
 * whose reply matters. The last test compares two workflow snapshots without any server.
 */
#include "agents/tools/platform/platform_tools.h"

#include <re2/re2.h>

#include <deque>

#include "accounts/projects/api_keys.h"
#include "accounts/projects/projects.h"
#include "accounts/test_accounts.h"
#include "agents/tools/platform/seen_versions.h"
#include "agents/tools/platform/workflow_changes.h"
#include "agents/tools/server_api.h"
#include "http/message.h"
#include "workflows/document/node_types.h"

namespace agents {
namespace {

// Notes the requests and gives the prepared answers, then an empty success.
class Peer final : public ServerApi {
public:
    // A request becomes "METHOD path?query body", with the query and the body only when they
    // aren't empty. Lines are joined by a newline without one at the end, so two requests contain
    // exactly one newline; some tests count on that.
    std::optional<http::Response> Call(const Member* member, http::Request request,
                                       std::chrono::steady_clock::time_point, const std::stop_token&) override {
        // Reads through the pointer, so each request must come with a member. It has to be the
        // user that SetUp puts into the context, which proves that tools act for that person.
        EXPECT_EQ(member->user, "ann");
        std::string line = request.method + " " + request.path;
        if (!request.rawQuery.empty()) line += "?" + request.rawQuery;
        if (!request.body.empty()) line += " " + request.body;
        requests += (requests.empty() ? "" : "\n") + line;
        http::Response response{.status = 200, .headers = {}, .body = R"({"response":{}})"};
        // Once the queue is empty, the reply is an object without "error": no refusal, but also
        // without a version, a status or a list. The table of cases runs on this reply alone.
        if (!answers.empty()) {
            response.body = answers.front();
            answers.pop_front();
        }
        return response;
    }

    std::string requests;
    // Outlives a single call: what one call leaves here would go to the next, unless the test
    // assigns a new queue.
    std::deque<std::string> answers;
};

class PlatformToolsTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // The base class may have skipped the test, and then what follows must not touch
        // accounts_.
        if (IsSkipped()) return;
        // `api` is bound to the member api_ itself and `types` to types_, so both belong to the
        // fixture. The context can be filled in afterwards, since a tool gets it only when it is
        // called.
        AddPlatformTools(tools_, {.api = api_, .keys = accounts_->apiKeys, .settings = flag_, .types = types_});
        context_.seen = std::make_shared<SeenVersions>();
        context_.user = "ann";
        context_.project = accounts_->projects.CreateProject("ann", "Garden");
    }
    ToolResult Call(const std::string& name, const std::string& args) {
        const Tool* const tool = tools_.Get(name);
        EXPECT_TRUE(tool) << name;
        ToolCall call;
        call.name = name;
        // The arguments have to be a JSON object; anything else throws here, before the tool runs.
        call.args = json::Parse(args).as_object();
        // Only the notes are cleared. Queued answers must survive, since the tests set them before
        // they come here.
        peer_.requests.clear();
        ToolResult result = tool->run(context_, call);
        // Noted after the run, so a call can't profit from its own observation, but the next one
        // can. This is how a get_workflow in a test makes a version known to a later
        // modify_workflow.
        context_.seen->Note(result.observation);
        return result;
    }
    // What the call asks of the server, or what it answers when it asks nothing.
    std::string Does(const std::string& name, const std::string& args) {
        const ToolResult result = Call(name, args);
        // Requests hide the observation. An expected {"error": ...} thus proves two things: the
        // message, and that the tool sent nothing before it gave up.
        return peer_.requests.empty() ? result.observation : peer_.requests;
    }

    const workflows::NodeTypes types_{NodeTypeFiles()};
    Peer peer_;
    // A pointer of its own, because PlatformServices refers to a pointer and not to the object
    // behind it.
    ServerApi* api_ = &peer_;
    Tools tools_;
    ToolContext context_;
};
ON_EACH_DATABASE(PlatformToolsTest);

// `does` is compared with the whole text from Does: one line for each request in the order of
// sending, or the error when there is none.
struct Case {
    const char* tool;
    const char* args;
    const char* does;
};

// The rows fix how arguments are read. Documents go out trimmed but unparsed, so even "1e400 oops"
// reaches the server. 9007199254740993 is 2^53 + 1, which a double can't hold, so ids must stay
// whole numbers all the way. A limit of "abc" or 0 falls back to the usual number, "15abc" counts
// as 15 for forms, and 1000 scheduled tasks are cut to 200. Lists differ by subject: "3,x" is
// refused for credentials, while "4,x,6" becomes [4,6] for snippets.
constexpr Case kCases[] = {
    {"create_workflow", R"({"workflow_json": " {\"name\": 1e400 oops "})",
     R"(POST /v1/workflow/create {"name": 1e400 oops)"},
    {"list_workflows", R"({"limit": "abc", "keyword": " a\"b "})",
     R"(POST /v1/workflow/list {"keyword":"a\"b","limit":10,"offset":0,"enabled":-1})"},
    {"list_workflows", R"({"limit": 500.0})",
     R"(POST /v1/workflow/list {"keyword":"","limit":500,"offset":0,"enabled":-1})"},
    {"get_workflow", R"({"id": 9007199254740993})", R"(POST /v1/workflow/get {"id":9007199254740993})"},
    {"get_workflow", R"({"id": "7 or so"})", R"({"error": "invalid workflow id"})"},
    {"list_executions", "{}", R"(POST /v1/execution/list {"workflowId":0,"status":[""],"limit":10,"offset":0})"},
    {"list_executions", R"({"workflow_id": "Orders"})", R"({"error": "workflow_id must be a number, not a name"})"},
    {"list_executions", R"({"status": "failed"})",
     R"({"error": "unknown status: failed. Use done, error, doing, todo, pause, or stop"})"},
    {"list_scheduled_tasks", R"({"status": "active"})",
     R"({"error": "unknown status: active. Use enabled, paused or finished"})"},
    {"enable_workflow", R"({"id": 7})", R"({"error": "enabled is required, must be true or false"})"},
    {"get_execution", "{}", R"({"error": "uid is required"})"},
    {"get_execution", R"({"uid": 1234567890123456789})", R"(POST /v1/execution/get {"uid":"1234567890123456789"})"},
    {"stop_execution", "{}", R"(POST /v1/execution/stop {"uid":""})"},
    {"delete_workflow", R"({"id": "7"})", R"(POST /v1/workflow/delete {"ids":[7]})"},
    {"execute_workflow", R"({"workflow_id": "a\"b"})",
     R"({"error": "invalid workflow_id: cannot parse 'a\"b' as workflow id"})"},
    {"execute_workflow", R"({"workflow_id": -3})", R"({"error": "invalid workflow_id: workflow_id must be positive"})"},
    {"execute_workflow", R"({"workflow_id": " 12 "})", R"(POST /v1/workflow/run {"id":12,"data":"{}"})"},
    {"execute_workflow", R"({"workflow_id": "2 late orders"})",
     R"({"error": "invalid workflow_id: cannot parse '2 late orders' as workflow id"})"},
    {"execute_workflow", R"({"workflow_id": 12, "params": "no JSON"})",
     R"(POST /v1/workflow/run {"id":12,"data":"no JSON"})"},
    {"modify_workflow", R"({"workflow_json": "{\"workflowId\": 7, oops"})",
     R"(POST /v1/workflow/modify {"workflowId": 7, oops)"},

    {"list_agents", R"({"include_sub_agents": true})", "GET /v1/agent/list?includeSubAgents=1"},
    {"list_agents", R"({"include_sub_agents": "YES"})", "GET /v1/agent/list?includeSubAgents=1"},
    {"list_agents", R"({"include_sub_agents": "no"})", "GET /v1/agent/list"},
    {"get_agent", R"({"uid": "../x"})", R"({"error": "invalid or missing uid"})"},
    {"create_agent", R"({"agent_json": {"name": "A", "knowledges": [9007199254740993]}})",
     R"(POST /v1/agent/create {"knowledges":[9007199254740993],"name":"A"})"},
    {"create_agent", R"({"agent_json": {"name": 5}})", R"({"error": "agent_json must contain a non-empty name"})"},
    {"modify_agent", R"({"uid": "-", "agent_json": []})", R"({"error": "invalid or missing uid"})"},
    {"delete_agent", R"({"uid": "a1"})", "DELETE /v1/agent/a1"},
    {"list_scheduled_tasks", R"({"limit": 1000, "keyword": "a b&c"})",
     "GET /v1/agent/scheduled-tasks?page=1&pageSize=200&keyword=a%20b%26c"},
    {"get_scheduled_task", R"({"uid": "4a"})", R"({"error": "invalid or missing uid"})"},
    {"create_scheduled_task", R"({"task_json": {"name": "a", "agentUid": "1", "taskPrompt": " "}})",
     R"({"error": "task_json must contain a non-empty taskPrompt"})"},
    {"enable_scheduled_task", R"({"uid": " 42 ", "enabled": " Off "})",
     R"(PUT /v1/agent/scheduled-tasks/42/enable {"enabled":false})"},
    {"enable_scheduled_task", R"({"uid": "42", "enabled": "maybe"})",
     R"({"error": "enabled is required, must be true or false"})"},
    {"run_scheduled_task", R"({"uid": 42})", "POST /v1/agent/scheduled-tasks/42/run"},

    {"list_credentials", R"({"templates": "smtp, ssh,"})",
     R"(POST /v1/credential/list {"keyword":"","limit":20,"offset":0,"templates":["smtp","ssh",""]})"},
    {"list_credentials", "{}", R"(POST /v1/credential/list {"keyword":"","limit":20,"offset":0,"templates":null})"},
    {"create_credential", R"({"name": "a", "template": "ssh", "default": "TRUE", "parameters": {"port": 22.5}})",
     R"(POST /v1/credential/create {"name":"a","desc":"","template":"ssh","default":true,"parameters":{"port":22.5}})"},
    {"create_credential", R"({"parameters": "[redacted]"})",
     R"({"error": "[redacted] stands for a secret that is not shown again: ask the user for the real value"})"},
    {"modify_credential", R"({"id": 3, "parameters": {"password": "[redacted]"}})",
     R"({"error": "[redacted] stands for a secret that is not shown again: ask the user for the real value"})"},
    {"delete_credential", R"({"ids": "3, ,5"})", R"(POST /v1/credential/delete {"ids":[3,5]})"},
    {"delete_credential", R"({"ids": "3,x"})", R"({"error": "invalid credential id: x"})"},
    {"delete_credential", R"({"ids": " , "})", R"({"error": "ids is required"})"},

    {"list_env_variables", R"({"offset": -4, "limit": 0})",
     R"(POST /v1/env_variable/list {"keyword":"","limit":20,"offset":0})"},
    {"create_env_variable", "{}", R"({"error": "key is required"})"},
    {"modify_env_variable", R"({"key": "TOKEN", "value": "[redacted]"})",
     R"({"error": "[redacted] stands for a secret that is not shown again: ask the user for the real value"})"},
    {"create_env_variable", R"({"key": "RATE", "value": 1234567.5, "type": "number"})",
     R"(POST /v1/env_variable/create {"key":"RATE","value":"1.2345675e+06","type":"number"})"},
    {"modify_env_variable", R"({"key": "RATE", "value": 0.00001})",
     R"(POST /v1/env_variable/modify {"key":"RATE","value":"1e-05"})"},
    {"delete_env_variables", R"({"keys": {"a": 1}})", R"({"error": "invalid keys format, must be a JSON array"})"},
    {"delete_env_variables", R"({"keys": []})", R"({"error": "keys array cannot be empty"})"},
    {"delete_env_variables", R"({"keys": ["A"]})", R"(POST /v1/env_variable/delete {"keys":["A"]})"},
    {"create_data_table", R"({"name": "t"})", R"(POST /v1/data_table/create {"name":"t"})"},
    {"create_data_table", R"({"name": "t", "columns": {}})", R"({"error": "invalid columns format"})"},
    {"query_data_table", R"({"table_uid": "u", "limit": 1000})",
     "POST /v1/data_table/get {\"uid\":\"u\"}\n"
     R"(POST /v1/data_table/rows {"uid":"u","limit":1000,"offset":0})"},

    {"list_forms", R"({"limit": "15abc"})", R"(POST /v1/form/list {"keyword":"","limit":15,"offset":0})"},
    {"create_snippet", R"({"code": "a[b[0]]>1 <id>7</id>", "filename": "a", "language": "shell"})",
     R"(POST /v1/snippet/edit {"id":0,"filename":"a","language":"shell","code":"a[b[0]]>1 <id>7</id>"})"},
    {"create_snippet", "{}", R"({"error": "filename is required"})"},
    {"update_snippet", R"({"id": 3, "code": "x"})", R"({"error": "filename, language and code are required"})"},
    {"delete_snippet", R"({"ids": "4,x,6"})", R"(POST /v1/snippet/delete {"ids":[4,6]})"},
    {"delete_snippet", R"({"ids": "x,y"})", R"({"error": "no valid ids provided"})"},
    {"debug_snippet", R"({"language": "shell", "code": "id", "params": "a, ,b"})",
     R"(POST /v1/snippet/debug {"language":"shell","code":"id","params":["a","","b"]})"},
    {"get_skill", R"({"dir": "a.b"})", R"({"error": "invalid or missing dir"})"},
    {"get_skill", R"({"dir": "a-b", "agent_uid": "7"})", "GET /v1/system/skill_md?dir=a-b&agentUid=7"},
    {"create_skill", R"({"content": "x", "files": "{}"})",
     R"({"error": "files is not a valid JSON array of {path, text|base64}: a list is needed"})"},
    {"create_skill", R"({"content": "x", "dir": "a b"})",
     R"({"error": "invalid dir: use letters, digits, underscore, or hyphen"})"},
    {"create_skill", R"({"content": "x", "files": [{"path": "p", "text": "t"}]})",
     R"(POST /v1/system/save_skill_md {"dir":"","content":"x","agentUid":"","files":[{"path":"p","text":"t"}]})"},
    {"update_skill", R"({"content": ""})", R"({"error": "invalid or missing dir"})"},
};

TEST_P(PlatformToolsTest, EachCallMakesTheRequestThatTheEditorWouldMake) {
    // The rows share one fixture, and an expectation that fails doesn't end the loop, so the tool
    // and its arguments are printed to tell which row it was.
    for (const Case& one : kCases) EXPECT_EQ(Does(one.tool, one.args), one.does) << one.tool << " " << one.args;
}

TEST_P(PlatformToolsTest, AnswersAndArgumentsAreHandedOn) {
    // Not JSON, as when something between the tool and the server answers. It must reach the model
    // unchanged.
    peer_.answers = {"<html>Bad gateway</html>"};
    const ToolResult result = Call("get_form", R"({"uid": " <7> ", "more": 1})");
    EXPECT_EQ(result.observation, "<html>Bad gateway</html>");
    // "more" isn't a parameter of the tool and is dropped, the blanks around the uid are trimmed,
    // and the angle brackets are written as escapes. The summary thus shows what the tool has
    // understood, not what the model has written.
    EXPECT_EQ(result.argsSummary, R"({"uid":"\u003c7\u003e"})");
}

// A refused look-up must neither wipe what is stored nor wait for ever.
TEST_P(PlatformToolsTest, ARefusalOnTheWayIsTheAnswer) {
    // The code isn't the one for missing things, so the message is kept. The text has no blanks
    // and no "text" member, hence it is still the same after Explained has parsed it and written
    // it again.
    const std::string refusal = R"({"response":{"error":{"code":"permissionDenied","message":"no"}}})";
    // The third value is an answer that comes before the refusal, or null when the very first
    // request is refused. The tools that appear twice are thus refused at their first step and at
    // their second.
    for (const auto& [tool, args, before] : std::initializer_list<std::tuple<const char*, const char*, const char*>>{
             {"update_form", R"({"uid": "7", "name": "New"})", nullptr},
             {"debug_snippet", R"({"id": 7, "language": "shell", "code": "id"})", nullptr},
             {"get_workflow_version", R"({"workflow_id": 7})", nullptr},
             {"get_workflow_version", R"({"workflow_id": 7})",
              R"({"response":{"list":[{"version":2},{"version":1}]}})"},
             {"execute_workflow", R"({"workflow_id": 7})", nullptr},
             {"execute_workflow", R"({"workflow_id": 7})", R"({"response":{"uid":"1"}})"}}) {
        peer_.answers = {refusal};
        // Goes in front, so that the tool gets past its first request and meets the refusal at the
        // second.
        if (before) peer_.answers.push_front(before);
        EXPECT_EQ(Call(tool, args).observation, refusal) << tool;
        EXPECT_TRUE(peer_.answers.empty());
        // No newline would also fit a tool that has sent nothing, but the empty queue above rules
        // that out. Together they prove that the tool stopped right at the refusal.
        EXPECT_EQ(std::ranges::count(peer_.requests, '\n'), before ? 1 : 0) << peer_.requests;
    }
}

TEST_P(PlatformToolsTest, AWorkflowIsSwitchedOnlyWhenSomebodySaysSo) {
    // The queue is empty here, so the server replies with an empty object. The id and the state in
    // the observation therefore come from the tool itself.
    EXPECT_EQ(Call("enable_workflow", R"({"id": 7, "enabled": false})").observation,
              R"({"response":{"id":7,"enabled":false}})");
    EXPECT_EQ(peer_.requests, R"(POST /v1/workflow/enabled {"id":7,"enabled":false})");

    // The document may be older than the switch, as it may be older than the workflow.
    peer_.answers = {R"({"response":{"workflowId":7,"enabled":false,"currentVersion":3}})"};
    Call("get_workflow", R"({"id": 7})");
    // The first answer is the stored workflow, which the tool looks up and which has meanwhile
    // reached version 4 with the switch on; the second is the answer to the change. The
    // observation must report the switch as the server has it, not as the document wants it.
    peer_.answers = {R"({"response":{"workflowId":7,"enabled":true,"storeInDb":true,"currentVersion":4}})",
                     R"({"response":{"currentVersion":4,"enabled":true,"lostTools":["tea"]}})"};
    EXPECT_EQ(Call("modify_workflow", R"({"workflow_json": {"workflowId": 7, "enabled": false}})").observation,
              R"({"response":{"id":7,"enabled":true,"note":"Only enable_workflow turns the switch.",)"
              R"("lostTools":["tea"],"currentVersion":4}})");
    // The version sent is 3, the one that get_workflow has shown, and not the 4 from the look-up;
    // only so can the server notice that the document is out of date. storeInDb is missing in the
    // document and is taken from the stored workflow. The look-up stands in front of this line,
    // hence ends_with.
    EXPECT_TRUE(peer_.requests.ends_with(R"(modify {"enabled":false,"workflowId":7,"version":3,"storeInDb":true})"))
        << peer_.requests;

    // A run repeats the switch of its workflow, which could be taken for the state of the run, so
    // the entry loses "enabled" and keeps "status".
    peer_.answers = {R"({"response":{"total":1,"list":[{"uid":"1","enabled":false,"status":"error"}]}})"};
    EXPECT_EQ(Call("list_executions", "{}").observation,
              R"({"response":{"total":1,"list":[{"uid":"1","status":"error"}]}})");
}

// Else a model undoes what people have made of it meanwhile.
TEST_P(PlatformToolsTest, OnlyWhatWasReadIsReplaced) {
    // The third text is an answer that shows the version 12 of the very thing that the arguments
    // name. Versions occur as numbers and as texts, the id may be spelt "WorkflowID", and the last
    // row has a comma, quotes and other letters in its id, which must all survive the search in
    // the text.
    const struct {
        const char* tool;
        const char* args;
        const char* read;
    } cases[] = {
        {"modify_workflow", R"({"workflow_json": {"WorkflowID": 7}})",
         R"({"response":{"id":7,"enabled":true,"currentVersion":12}})"},
        {"update_form", R"({"uid": "7a", "name": "F", "json_str": "{}"})",
         R"({"response":{"uid":"7a","name":"F","currentVersion":"12"}})"},
        {"modify_agent", R"({"uid": "71", "agent_json": {"name": "A"}})",
         R"({"response":{"uid":"71","name":"A","currentVersion":"12"}})"},
        {"update_snippet", R"({"id": 7, "filename": "a", "language": "shell", "code": "id"})",
         R"({"response":{"id":7,"code":"id","currentVersion":"12"}})"},
        {"modify_scheduled_task", R"({"uid": "72", "task_json": {"name": "A", "agentUid": "1", "taskPrompt": "x"}})",
         R"({"response":{"uid":"72","name":"A","currentVersion":"12"}})"},
        {"update_skill", R"({"dir": "茶, \"v2\"", "content": "x"})",
         R"({"response":{"dir":"茶, \"v2\"","content":"x","currentVersion":"12"}})"},
    };
    // What is seen piles up over the rows. The snippet 7 comes after the workflow 7 was noted with
    // version 12, and still must count as unseen: the number alone doesn't identify a thing. The
    // uids "7a", "71" and "72" likewise share their first digit with it.
    for (const auto& one : cases) {
        Call(one.tool, one.args);
        // Without a version that was read, the tool sends a value that says so, instead of leaving
        // the member out or taking the latest one.
        EXPECT_TRUE(RE2::PartialMatch(peer_.requests, R"("version":(0|"never seen"))")) << peer_.requests;
        // The newline at the end makes the text more than bare JSON; the version must be found all
        // the same.
        context_.seen->Note(std::string(one.read) + "\n");
        // A helper knows what its leader has read.
        context_.seen = std::make_shared<SeenVersions>(context_.seen);
        Call(one.tool, one.args);
        // Read through the new, empty record, which has to ask the older one it was made from. The
        // pattern takes 12 as a number or as a text, and \b keeps 120 from passing.
        EXPECT_TRUE(RE2::PartialMatch(peer_.requests, R"("version":"?12\b)")) << peer_.requests;
    }
}

// What is left out must mean the same when the model stores the document.
TEST_P(PlatformToolsTest, ModelsReadWorkflowsAndRunsWithoutWhatSaysNothing) {
    // These members hold nothing but defaults. They are put into the workflow and into the run
    // below, and must be gone from both observations.
    const std::string handlers =
        R"("exprNodeList":[],"isInLoop":false,"errorHandler":{"operation":"","retryCount":0,"retryInterval":0},)"
        R"("loopHandler":{"loopType":"","maxIteration":0,"enableStopCond":false,"stopCond":{"index":0,"type":""}},)";
    const std::string node = R"({"instId":"a","name":"Sum","template":"script-task","positions":[80,160],)"
                             R"("connections":[],"parameters":{"code":"total","strict":false,"params":[]},)" +
                             handlers;
    peer_.answers = {R"({"response":{"workflowId":7,"name":"W","enabled":false,"desc":"","apps":[)" + node +
                     R"("runtime":{"parameters":{},"output":[],"cost":0}}]}})"};
    // Only members of the node itself are left out when they say nothing. Below "parameters",
    // false and [] stay, and so do the workflow's own "enabled" and "desc", although they are just
    // as empty. The node's whole "runtime" goes too.
    EXPECT_EQ(Call("get_workflow", R"({"id": 7})").observation,
              R"({"response":{"workflowId":7,"name":"W","enabled":false,"desc":"","apps":[)"
              R"({"instId":"a","name":"Sum","template":"script-task","positions":[80,160],)"
              R"("parameters":{"code":"total","strict":false,"params":[]}}]}})");

    // A JSON text inside a JSON text, hence the escaped quotes. The model gets only its "Error",
    // since the name of the node stands next to it anyway.
    const std::string record = R"({\"ErrorAppName\":\"Sum\",\"Error\":\"no tea\"})";
    peer_.answers = {
        R"({"response":{"uid":"1","status":"error","enabled":true,"triggerData":")" + std::string(3000, 'x') +
        R"(","apps":[)" + node +
        R"("runtime":{"parameters":{"code":"total","strict":false,"params":null,"more":"x"},"output":[null],)"
        R"("status":"error","name":"Sum","error":")" +
        record + R"("}}],"failure":")" + record + R"("}})"};
    // Of the parameters at run time only those that differ from the written ones remain: "code"
    // and "strict" are equal, null for "params" counts as the empty list, so just "more" is left.
    // The long trigger data, the positions, an output of [null] and the repeated name go as well,
    // and "failure" is dropped because the node already tells the same error.
    EXPECT_EQ(Call("get_execution", R"({"uid": 1})").observation,
              R"({"response":{"uid":"1","status":"error","apps":[{"instId":"a","name":"Sum","template":"script-task",)"
              R"("parameters":{"code":"total","strict":false,"params":[]},)"
              R"("runtime":{"parameters":{"more":"x"},"status":"error","error":"no tea"}}]}})");
}

// Whatever a tool returns goes to the model's provider.
TEST_P(PlatformToolsTest, ModelsGetNoValuesOfEnvironmentVariables) {
    // An empty value stays empty instead of being masked, so the model can still see which
    // variable has not been given a value.
    peer_.answers = {R"({"response":{"total":2,"list":[{"key":"TOKEN","value":"s3cret"},{"key":"NEW","value":""}]}})"};
    EXPECT_EQ(Call("list_env_variables", "{}").observation,
              R"({"response":{"total":2,"list":[{"key":"TOKEN","value":"[redacted]"},{"key":"NEW","value":""}]}})");

    // The variable is named once with blanks inside the braces and once without, once in a text
    // and once deep in a list. Each form has to be recognised.
    const std::string written = R"("code":"login {{ var.env.TOKEN }}","params":[{"value":"{{var.env.TOKEN}}"}])";
    peer_.answers = {R"({"response":{"apps":[{"instId":"a","parameters":{)" + written +
                     R"(,"input":"{{start.output.0}}"},"runtime":{"parameters":{"code":"login s3cret",)"
                     R"("params":[{"value":"s3cret"}],"input":"tea"},"output":["no tea"]}}]}})"};
    // The written parameters stay, as they hold only the variable's name. At run time "code" and
    // "params" would show its value and are left out whole, while "input" refers to another node's
    // output and is kept.
    EXPECT_EQ(Call("get_execution", R"({"uid": 1})").observation,
              R"({"response":{"apps":[{"instId":"a","parameters":{)" + written +
                  R"(,"input":"{{start.output.0}}"},"runtime":{"parameters":{"input":"tea"},"output":["no tea"]}}]}})");
}

TEST_P(PlatformToolsTest, StoredValuesFillInWhatTheCallLeavesOut) {
    // The call gives no json_str, so the tool first reads the form and sends the stored "{}" with
    // the new name. The version a1 comes from that same look-up, since nothing has been read
    // before.
    peer_.answers = {R"({"response":{"name":"Old","jsonStr":"{}","currentVersion":"a1"}})"};
    EXPECT_EQ(Does("update_form", R"({"uid": "7", "name": "New"})"),
              "POST /v1/form/get {\"uid\":\"7\"}\n"
              R"(POST /v1/form/update {"uid":"7","name":"New","jsonStr":"{}","version":"a1"})");
    // With an id, the stored code is run even though the call brings some of its own, whereas the
    // language of the call wins over the stored one.
    peer_.answers = {R"({"response":{"language":"shell","code":"stored"}})"};
    EXPECT_EQ(Does("debug_snippet", R"({"id": 12, "language": "php", "code": "given"})"),
              "POST /v1/snippet/code {\"id\":12}\n"
              R"(POST /v1/snippet/debug {"language":"php","code":"stored","params":null})");
}

TEST_P(PlatformToolsTest, AWorkflowIsAwaitedUntilItEndsOrTheAgentIsStopped) {
    const std::string done = R"({"response":{"uid":"1","status":"done","output":"42"}})";
    const std::string away = R"({"response":{"error":{"code":"internalError","message":"internalError"}}})";
    // Start, a run still going, a server that fails for a moment, and the end. An internalError
    // while waiting must not end the wait, unlike the permissionDenied in the test of refusals.
    peer_.answers = {R"({"response":{"uid":"1"}})", R"({"response":{"status":"doing"}})", away, done};
    EXPECT_EQ(Call("execute_workflow", R"({"workflow_id": 7})").observation, done);
    // A workflow that answers at once brings its result along. The model gets the bare body, and
    // no further request is needed.
    peer_.answers = {R"({"response":{"sync":true,"body":"hi"}})"};
    EXPECT_EQ(Call("execute_workflow", R"({"workflow_id": 7})").observation, "hi");

    std::stop_source stop;
    context_.stop = stop.get_token();
    // Only the start has an answer. Each later look at the run gets the empty reply, which has no
    // status, so nothing but the stop can end the wait.
    peer_.answers = {R"({"response":{"uid":"1"}})"};
    // Runs beside the call below, which would block this thread otherwise. `stop` is declared
    // earlier and so outlives the thread, which is joined when the test ends.
    std::jthread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        stop.request_stop();
    });
    EXPECT_NE(Call("execute_workflow", R"({"workflow_id": 7})").observation.find("The run may go on"),
              std::string::npos);

    // The text begins like an object but doesn't parse, and is refused before anything is sent. In
    // the table, "no JSON" goes out as it is. The token is still stopped here, which doesn't
    // matter to a call that fails this early.
    EXPECT_TRUE(Does("execute_workflow", R"({"workflow_id": 7, "params": "{\"days\": 3"})")
                    .starts_with(R"({"error": "params is not valid JSON: )"));

    // The caller is already five deep, so the tool declines to start another workflow; otherwise
    // workflows and agents could call each other without end.
    context_.node.depth = 5;
    EXPECT_NE(Does("execute_workflow", R"({"workflow_id": 7})").find("in a row"), std::string::npos);
}

TEST_P(PlatformToolsTest, ModelsAreToldWhatHasFailedAndWhatIsMissing) {
    // Makes the tool read the finished run once more, to name the nodes that failed. Hence the
    // extra answer at the end of the queues below.
    context_.readsRuns = true;
    const std::string nodes = R"(,"apps":[{"instId":"a","runtime":{"error":"no tea"}}]}})";
    const std::string run = R"({"response":{"uid":"12","status":"done")" + nodes;
    const std::string failed = R"({"response":{"uid":"12","status":"error")" + nodes;
    const std::string failure =
        R"({"response":{"uid":"12","status":"error","failed":[{"instId":"a","error":"no tea"}]}})";
    const std::string body = R"({\"response\":{\"error\":{\"code\":\"x\",\"message\":\"execution 12 failed\"}}})";
    // The body is itself a refusal, packed as a text. The model is to see the run with its failed
    // node instead: uid 12, status "error", and "no tea" for the node a.
    peer_.answers = {R"({"response":{"sync":true,"uid":"12","body":")" + body + R"("}})", failed};
    EXPECT_EQ(Call("execute_workflow", R"({"workflow_id": 7})").observation, failure);
    // The same outcome by the slow way: the start, a look that finds the status "error", then the
    // full run with its nodes. Both ways have to give the same text.
    peer_.answers = {R"({"response":{"uid":"12"}})", R"({"response":{"uid":"12","status":"error"}})", failed};
    EXPECT_EQ(Call("execute_workflow", R"({"workflow_id": 7})").observation, failure);
    // The workflow went on in spite of it.
    const std::string went_on = R"({"response":{"uid":"12","status":"done","output":"Hi","failed":[{"instId":"a",)"
                                R"("error":"no tea"}],"note":"The workflow went on)";
    // Here the run is "done" although a node has an error. The output must still arrive, with the
    // failed node beside it and a note, of which only the beginning is compared.
    peer_.answers = {R"({"response":{"sync":true,"uid":"12","body":"Hi"}})", run};
    EXPECT_TRUE(Call("execute_workflow", R"({"workflow_id": 7})").observation.starts_with(went_on));

    // No patience at all: when the run is still "doing", the tool returns its uid and status
    // instead of waiting on, so that the agent can look again later.
    context_.patience = {};
    peer_.answers = {R"({"response":{"uid":"12"}})", R"({"response":{"status":"doing"}})",
                     R"({"response":{"status":"doing"}})"};
    EXPECT_TRUE(Call("execute_workflow", R"({"workflow_id": 7})")
                    .observation.starts_with(R"({"response":{"uid":"12","status":"doing","note":"The run goes on.)"));

    const std::string gone = "requestError.notExist";
    // The message merely repeats the code, and "text" is of use only to pages. The model gets
    // neither: the id 7 of the call is put into the sentence, and "text" is removed.
    peer_.answers = {R"({"response":{"error":{"code":")" + gone + R"(","message":")" + gone + R"(","text":{}}}})"};
    EXPECT_EQ(Call("get_workflow", R"({"id": 7})").observation,
              R"({"response":{"error":{"code":")" + gone +
                  R"(","message":"there is nothing with the id 7 in this project"}}})");
    // The only argument is a document, which begins with a brace, so there is no short value to
    // name and the general sentence appears.
    peer_.answers = {R"({"response":{"error":{"code":")" + gone + R"(","message":")" + gone + R"("}}})"};
    EXPECT_EQ(
        Call("modify_workflow", R"({"workflow_json": {"workflowId": 7}})").observation,
        R"({"response":{"error":{"code":")" + gone + R"(","message":"what you look for isn't in this project"}}})");
}

TEST_P(PlatformToolsTest, WorkflowsNameOnlyWhatThereIs) {
    // The first member is an expression, whose value is known only when the workflow runs, so it
    // can't be checked. Only "boss" can be missing.
    const std::string asks_boss = R"("apps": [{"instId": "ask", "template": "approval",)"
                                  R"( "parameters": {"members": ["{{a.output.0}}", "boss"]}}]})";
    const std::string nobody = R"({"response":{"list":[]}})";
    // Two look-ups: the search for "boss" finds nobody, and the second answer supplies the
    // accounts that the message offers instead.
    peer_.answers = {nobody, R"({"response":{"list":[{"name":"ann"}]}})"};
    EXPECT_EQ(Call("create_workflow", R"({"workflow_json": {)" + asks_boss + "}").observation,
              R"({"error": "the node \"ask\" asks \"boss\", who has no account. Some accounts: ann"})");
    EXPECT_EQ(peer_.requests.find("/v1/workflow/"), std::string::npos);
    // He was there when the workflow was made, and a change of something else is none of his.
    peer_.answers = {R"({"response":{"workflowId":7,"currentVersion":1,)" + asks_boss + "}"};
    // The stored workflow already asks "boss", so the tool lets him pass and sends the change.
    // Only names that the change brings in are checked.
    Call("modify_workflow", R"({"workflow_json": {"workflowId": 7,)" + asks_boss + "}");
    EXPECT_NE(peer_.requests.find("/v1/workflow/modify"), std::string::npos) << peer_.requests;

    // One entry with an id, a uid and a name serves both kinds of node: a knowledge base is looked
    // up by the number 3, a data table by the uid u3.
    const auto create = [&](const std::string& kind, const std::string& parameters) {
        peer_.answers = {R"({"response":{"list":[{"id":3,"uid":"u3","name":"Tea"}]}})"};
        return Call("create_workflow", R"({"workflow_json": {"apps": [{"instId": "a", "template": ")" + kind +
                                           R"(", "parameters": {)" + parameters + "}}]}}")
            .observation;
    };
    EXPECT_EQ(create("knowledge-retrieval", R"("knowledge_id": 99)"),
              R"e({"error": "the node \"a\" names the knowledge base 99, which doesn't exist. There are: 3 (Tea)"})e");
    EXPECT_EQ(create("data-table-insert", R"("table_uid": "u4")"),
              R"e({"error": "the node \"a\" names the data table u4, which doesn't exist. There are: u3 (Tea)"})e");
    // A uid from the list, an expression and a blank value must all be let through; the word
    // "names" occurs in the complaint about an unknown one.
    for (const char* const good : {R"("table_uid": "u3")", R"("table_uid": "{{x.output.0}}")", R"("table_uid": "")"})
        EXPECT_EQ(create("data-table-insert", good).find("names"), std::string::npos) << good;
}

TEST_P(PlatformToolsTest, NumbersOfATableAreNumbers) {
    // The tool asks for the columns first and the rows second, so the answers stand in that order.
    // The rows hold texts, and the types of the columns tell how to read them.
    peer_.answers = {
        R"({"response":{"columns":[{"name":"n","type":"number"},{"name":"b","type":"boolean"},{"name":"s"}]}})",
        R"({"response":{"rows":[{"id":1,"n":"12.5","b":"1","s":"1"},{"id":2,"n":null,"b":"0","s":""}]}})"};
    // "12.5" becomes 12.5, and "1" and "0" become true and false in the boolean column. The column
    // "s" has no type, so its "1" stays a text, and null stays null instead of turning into 0.
    EXPECT_EQ(Call("query_data_table", R"({"table_uid": "u"})").observation,
              R"({"response":{"rows":[{"id":1,"n":12.5,"b":true,"s":"1"},{"id":2,"n":null,"b":false,"s":""}]}})");
}

TEST_P(PlatformToolsTest, NothingWorksInAProjectWithoutAnEnabledKey) {
    // Switches the keys off in the database after SetUp has made the project. The tool must notice
    // this at the call itself, before it sends a request.
    Write([](storage::Connection& connection) { connection.Update<accounts::ApiKey>("enabled=?", false); });
    EXPECT_EQ(Does("list_forms", "{}"),
              R"({"error": "failed to get api key for project )" + context_.project + R"(: there is no enabled key"})");
}

TEST_P(PlatformToolsTest, SkillsBringTheirTools) {
    // The counts have to be changed whenever a tool with that skill is added or removed. Those of
    // forms count for "platform" as well, since PlatformToolsOf adds them there.
    EXPECT_EQ(tools_.Resolve(PlatformToolsOf("workflow")).size(), 12u);
    EXPECT_EQ(tools_.Resolve(PlatformToolsOf("platform")).size(), 43u);
    EXPECT_EQ(PlatformToolsOf("form").front(), "create_form");
    // An unknown key gives an empty list and no error, because cards also have skills that bring
    // no platform tools.
    EXPECT_TRUE(PlatformToolsOf("seo").empty());
}

TEST(WorkflowChangesTest, OnlyWhatMattersCounts) {
    // `more` is pasted in before the closing brace, so it must be empty or begin with a comma.
    const auto node = [](const std::string& id, const std::string& more) {
        return R"({"instId":")" + id + R"(","name":"N","template":"t")" + more + "}";
    };
    // The nodes are a bare list here and a whole document with "apps" in the newer snapshot; the
    // comparison has to accept both. `enabled` is left out and counts as false, which the expected
    // change from false to true relies on.
    const WorkflowSnapshot older{.version = 4,
                                 .name = "Old",
                                 .apps = "[" + node("a", R"(,"parameters":{"x":1,"y":2},"positions":[1,2])") + "," +
                                         node("b", R"(,"connections":["a","c"])") + "," + node("gone", "") + "]"};
    const WorkflowSnapshot newer{.version = 5,
                                 .name = "New",
                                 .enabled = true,
                                 .apps = R"({"name":"New","apps":[)" +
                                         node("a", R"(,"parameters":{"y":2.0,"x":1},"positions":[3,4])") + "," +
                                         node("b", R"(,"connections":["c","a"])") + "," + node("added", "") + "]}"};
    // The node a isn't listed: its parameters only stand in another order, 2 and 2.0 are the same
    // number, and a new position doesn't matter. The order of connections does, so b has changed.
    // Nodes are matched by instId, and the added one comes first although it stands last in its
    // document.
    EXPECT_EQ(json::Text(DiffWorkflowVersions(older, newer)),
              R"({"fromVersion":4,"toVersion":5,"fields":[{"field":"name","from":"Old","to":"New"},)"
              R"({"field":"enabled","from":false,"to":true}],"nodes":[)"
              R"({"action":"added","instId":"added","name":"N","template":"t"},)"
              R"({"action":"changed","instId":"b","name":"N","template":"t","changes":[)"
              R"({"field":"connections","from":["a","c"],"to":["c","a"]}]},)"
              R"({"action":"removed","instId":"gone","name":"N","template":"t"}]})");
    // Without differences "fields" and "nodes" are left out, not given as empty lists.
    EXPECT_EQ(json::Text(DiffWorkflowVersions(older, older)), R"({"fromVersion":4,"toVersion":4})");
    // A snapshot that can't be parsed throws; it must not pass for a workflow whose nodes have all
    // been removed.
    EXPECT_THROW(DiffWorkflowVersions(older, {.apps = "{"}), base::Error);
}

}  // namespace
}  // namespace agents
