/*
 * Runs single nodes without an engine and compares what they come to, put into words. Begin makes
 * a run in memory with one queued instance, Step builds the node through the factory and runs it,
 * and Tell turns the outcome or a thrown base::Error into a short text. Stepping the same run
 * again plays a node that is woken or repeated; what it remembers is then in the instance or the
 * database, since the node object is new. The last tests look at joins and at the factory's own
 * check of a class.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/joins.h"
#include "runs/kept/local_variables.h"
#include "runs/kept/seen_data.h"
#include "runs/runs.h"
#include "server/assembly.h"
#include "storage/test_database.h"
#include "workflows/workflows.h"

namespace server {
namespace {

using namespace std::chrono_literals;
using runs::Status;

// The descriptions are read once, at the first call, and then shared by the tests.
const workflows::NodeTypes& Types() {
    static const workflows::NodeTypes types(NodeTypeFiles());
    return types;
}

// The parameters must be a JSON object. The name built here is what appears in expected errors, as
// in "App Name:Node a".
workflows::AppData Node(const std::string& inst_id, const std::string& kind, std::string_view parameters = "{}") {
    return {.instId = inst_id,
            .name = "Node " + inst_id,
            .template_ = kind,
            .positions = {0, 0},
            .parameters = json::Parse(parameters).as_object()};
}

class NodesTest : public testing::Test, protected runs::Driver {
protected:
    // The fixture is itself the driver, with methods that do nothing, so a child run that a node
    // starts is registered but goes no further. The constructor's body runs after the members are
    // built, so runs_ can be used.
    NodesTest() { runs_.Owned().SetDriver(*this); }

    // The runs that nodes start stay where they are.
    void Drive(const runs::RunPtr&, std::size_t) override {}
    void Post(const runs::RunPtr&, std::size_t) override {}
    void CutOff(const runs::RunPtr&, std::size_t) override {}

    static runs::RunPtr Begin(workflows::AppData node, runs::Execution record = {}) {
        // The callback test expects 202411 at the start of its token, which comes from this uid. A
        // test with two runs of one workflow must give the second a uid of its own.
        if (record.uid.empty()) record.uid = "159269466932342791";  // of the eleventh week of 2024
        // Project and engine are set here whatever the given record says, so tests for a foreign
        // project change the child instead.
        record.project = "p";
        record.engine = runs::kStandard;
        workflows::WorkflowData document;
        document.apps.push_back(std::move(node));
        auto run = std::make_shared<runs::Run>(
            std::move(record), std::make_shared<const workflows::Definition>(std::move(document), Types()));
        // Step works on instance 0, which exists only once it has been queued.
        run->Queue({.node = 0});
        return run;
    }

    // The outcome is returned but not applied to the run. A test that needs its effect, such as a
    // due time, writes it into the instance itself.
    engine::Outcome Step(runs::Run& run) {
        const auto& parameters = run.NodeOf(run.At(0)).parameters;
        const auto node = assembly_.factory.NewApp(
            {.run = run, .instance = run.At(0), .parameters = parameters, .environment = assembly_.accounts.envVars});
        node->BeforeRun();
        return node->Run();
    }

    // What the next step comes to, in words.
    std::string Tell(runs::Run& run) try {
        // An outlet comes first in the text, so an IF that holds gives "true true": the branch
        // taken, then the output. "failed" is an outcome that the node returned, while "refused"
        // means that building, preparing or running it threw.
        const engine::Outcome outcome = Step(run);
        const std::string output = " " + json::Text(outcome.output);
        if (outcome.outlet) return *outcome.outlet + output;
        switch (outcome.kind) {
            case engine::Outcome::Kind::Done: return "done" + output;
            case engine::Outcome::Kind::BranchEnds: return "ends" + output;
            case engine::Outcome::Kind::Waits: return "waits" + output;
            case engine::Outcome::Kind::Failed: return "failed " + outcome.error;
            case engine::Outcome::Kind::Interrupted: return "interrupted";
        }
        return {};
    } catch (const base::Error& error) {
        return std::string("refused ") + error.what();
    }
    std::string Tell(const std::string& kind, std::string_view parameters) {
        // The temporary pointer from Begin lives until the whole expression is done, so the run
        // outlasts the call.
        return Tell(*Begin(Node("a", kind, parameters)));
    }

    // The order matters: assembly_ is built from home_ and flag_, and runs_ refers into assembly_.
    storage::TestDatabase home_;
    const config::CmdFlag flag_{.publicHost = "http://host"};
    Assembly assembly_{flag_, std::make_unique<storage::Databases>(home_.Open()), home_.Folder()};
    runs::Runs& runs_ = assembly_.runs.live;
};

TEST_F(NodesTest, EveryKindIsDescribedAndCanBeBuilt) {
    // Lists the languages in the order of the map's keys and marks an empty text, so a missing
    // German title shows up as "no de en" and so on in the failure.
    const auto languages = [](const std::map<std::string, std::string>& texts) {
        std::string all;
        for (const auto& [language, text] : texts) all += (text.empty() ? "no " : "") + language + " ";
        return all;
    };
    const std::string six = "de en ptBr ru zhCn zhTc ";
    for (const workflows::NodeType& type : Types().All()) {
        // Most kinds may well refuse empty settings; what counts is that the factory knows the key
        // at all.
        EXPECT_EQ(Tell(type.key, "{}").find("invalid app template"), std::string::npos) << type.key;
        EXPECT_EQ(languages(type.title), six) << type.key;
        EXPECT_EQ(languages(type.help), six) << type.key;
        for (const workflows::NodeSetting& setting : type.settings) {
            EXPECT_EQ(languages(setting.title), six) << type.key << ": " << setting.key;
            // A setting may go without help, but help that exists must be there in all six
            // languages.
            EXPECT_TRUE(setting.help.empty() || languages(setting.help) == six) << type.key << ": " << setting.key;
        }
    }
}

TEST_F(NodesTest, ReadTheirSettings) {
    // Each row is one step of a fresh run. Some edges are easy to break: without conditions "and"
    // holds and "or" does not, the loop count "2.9" is cut to 2, and an interval of 1e300 must
    // wait rather than overflow. An unknown setting beside interval gets it refused as if interval
    // were missing, while exception_branch is accepted. A workflow_output that holds JSON comes
    // out as JSON, and plain text as a string.
    const struct {
        const char* kind;
        const char* parameters;
        const char* outcome;
    } cases[] = {
        {"IF", R"({"relation":"and"})", "true true"},
        {"IF", R"({"relation":"or","condition_list":null})", "false false"},
        {"IF", R"({"relation":"xor"})", "false null"},
        {"IF",
         R"({"relation":"or","condition_list":[{"type":"String","value1":"ab","operation":"contain","value2":"b"}]})",
         "true true"},
        {"IF", R"({"condition_list":"a"})", "refused expected a list, found a text"},
        {"break", R"({"relation":"and"})", "done true"},
        {"continue", "{}", "done null"},
        {"for-loop", R"({"loop":3})", "done 3"},
        {"for-loop", R"({"loop":"2.9"})", "done 2"},
        {"for-loop", R"({"count":5})", "done 0"},
        {"for-loop", "{}", "refused invalid parameters, loops is required"},
        {"for-loop", R"({"loop":-1})", "refused App Name:Node a,Template: for-loop,error:loops should be >= 0"},
        {"interval", R"({"interval":1e300})", "waits null"},
        {"interval", R"({"interval":1,"exception_branch":"b"})", "waits null"},
        {"interval", R"({"interval":1,"x":2})", "refused invalid parameters, interval is required"},
        {"throw-exception", R"({"name":"n","content":"a<b"})", R"(failed {"name":"n","content":"a\u003cb"})"},
        {"workflow-output", R"({"workflow_output":"{\"code\":0}"})", R"(done {"code":0})"},
        {"workflow-output", R"({"workflow_output":"plain"})", R"(done "plain")"},
        {"workflow-output", R"({"workflow_output":"a","x":1})", "refused workflow_output is required"},
        {"sync-api", R"({"module":" ","method":"GET"})",
         "refused App Name:Node a,Template: sync-api,error:Module/Method is required"},
        {"async-api", "{}", R"(done "")"},
        {"de-duplicate", "{}", "refused invalid parameters, data is required"},
        {"mcp-trigger", "{}", "refused App Name:Node a,Template: mcp-trigger,error:name required"},
        {"mcp-trigger", R"({"name":"n"})", R"(ends "")"},
        {"mcp-tool", R"({"name":"n","input_schema":"{}"})",
         "refused App Name:Node a,Template: mcp-tool,error:name/desc is required"},
    };
    for (const auto& one : cases) EXPECT_EQ(Tell(one.kind, one.parameters), one.outcome) << one.kind << one.parameters;
}

TEST_F(NodesTest, TestRunsUseTheirOwnData) {
    // debug_data is JSON inside a text: in test mode it is parsed and replaces the trigger data,
    // and in trigger mode it is left aside.
    const char* parameters = R"({"module":"m","method":"GET","debug_data":"[1,\"a\"]"})";
    for (const char* kind : {"sync-api", "async-api"}) {
        EXPECT_EQ(Tell(*Begin(Node("a", kind, parameters), {.mode = "trigger", .triggerData = R"({"b":1})"})),
                  R"(done {"b":1})");
        EXPECT_EQ(Tell(*Begin(Node("a", kind, parameters), {.mode = "test", .triggerData = R"({"b":1})"})),
                  R"(done [1,"a"])");
    }
}

TEST_F(NodesTest, ToolsAreTestedWithTheirOwnCall) {
    // These two kinds keep their test data under "debug", not "debug_data".
    const char* parameters = R"({"name":"n","desc":"d","input_schema":{"properties":{"a":{}}},"debug":"[1]"})";
    // Only the end is compared, because the first word of the outcome is not the point here.
    for (const char* kind : {"mcp-trigger", "mcp-tool"})
        EXPECT_TRUE(Tell(*Begin(Node("a", kind, parameters), {.workflowId = 7, .mode = "test"})).ends_with(" [1]"));
    // An id of 0 stands for a workflow that has not been stored, and the test run is refused.
    EXPECT_EQ(Tell(*Begin(Node("a", "mcp-trigger", parameters), {.workflowId = 0, .mode = "test"})),
              "refused App Name:Node a,Template: mcp-trigger,error:please save the workflow first");
}

TEST_F(NodesTest, IntervalIsDueOnce) {
    // Fractions count to the millisecond, and a negative interval is due at once like 0.
    for (const auto& [seconds, expected] :
         {std::pair("5", 5000ms), {"0.5", 500ms}, {"1.5", 1500ms}, {"0", 0ms}, {"-3", 0ms}}) {
        const auto run = Begin(Node("a", "interval", fmt::format(R"({{"interval":{}}})", seconds)));
        // The clock is read before and after the step, so the due time is held between two bounds
        // without assuming how long the step takes.
        const base::Time before = base::Now();
        run->At(0).until = runs::DueTime::At(Step(*run).until);
        EXPECT_GE(run->At(0).until.time, before + expected);
        EXPECT_LE(run->At(0).until.time, base::Now() + expected);
        // Done even for the interval of five seconds, which has hardly begun: once until is set,
        // the node takes the next step as its waking and does not look at the clock.
        EXPECT_EQ(Tell(*run), "done null");
    }
}

TEST_F(NodesTest, CallbackGivesAnAddressAndThenItsData) {
    const auto run = Begin(Node("a", "callback"));
    const std::string told = Tell(*run);
    // Read after the first step, which is what puts the token into the instance.
    const std::string token = run->At(0).triggerToken;
    EXPECT_EQ(token.substr(0, 6), "202411");
    EXPECT_EQ(token.size(), 32u);
    EXPECT_EQ(told, R"(waits {"callbackId":")" + token + R"(","callbackUrl":"http://host/v1/webhook/callback/)" +
                        token + R"(","triggerData":null})");
    // An unanswered callback that is stepped again must keep its token, or the address already
    // given out would stop working.
    EXPECT_EQ(Tell(*run), told) << "woken for nothing";

    // Stands in for an answer from outside: the flag and the data are set on the instance, and the
    // next step passes the data on as JSON.
    run->At(0).answered = true;
    run->At(0).triggerData = R"({"a":1})";
    EXPECT_EQ(json::Text(Step(*run).output.at("triggerData")), R"({"a":1})");
}

TEST_F(NodesTest, DeDuplicateEndsTheBranchOfTheSecondRun) {
    const auto node = Node("a", "de-duplicate", R"({"data":"x"})");
    const auto first = Begin(node, {.workflowId = 7});
    EXPECT_EQ(Tell(*first), "done false");
    // The same run asks about the same value again and must not be taken for its own duplicate. A
    // run with another uid, in the same workflow, is the one that ends.
    EXPECT_EQ(Tell(*first), "done false") << "again after a crash";
    EXPECT_EQ(Tell(*Begin(node, {.workflowId = 7, .uid = "2"})), "ends true");
}

TEST_F(NodesTest, DeDuplicateKnowsWhatWasSeenBeforeValuesLostTheirBackslashes) {
    // The stored value has backslashes before the quotes that came from the node's name, but none
    // in "it's", which was typed into the setting. Today's value resolves to it's It's "a", and it
    // must still be found under the older spelling.
    assembly_.runs.seenData.Add(7, R"(it's It\'s \"a\")", {});
    auto node = Node("a", "de-duplicate", R"({"data":"it's {{node_name()}}"})");
    node.name = "It's \"a\"";
    EXPECT_EQ(Tell(*Begin(std::move(node), {.workflowId = 7})), "ends true");
}

TEST_F(NodesTest, VariablesBeginWithTheirDefaultInEachRun) {
    // The two variables differ in their type alone, so the same stored "3" must come out as the
    // number 3 for n and as the text "3" for t.
    assembly_.runs.localVariables.AddLocalVariable(
        {.workflowId = 7, .project = "p", .variableName = "n", .variableType = "number", .variableValue = "3"});
    assembly_.runs.localVariables.AddLocalVariable(
        {.workflowId = 7, .project = "p", .variableName = "t", .variableType = "string", .variableValue = "3"});
    const auto run = Begin(Node("a", "local-variable"), {.workflowId = 7});
    // Builds a new node on the same instance for each call and hands it the parameters directly,
    // without BeforeRun. The error and the output are joined without a space, so a failure ends in
    // "null".
    const auto tell = [&](const char* parameters) -> std::string {
        const json::Object resolved = json::Parse(parameters).as_object();
        const auto outcome = assembly_.factory
                                 .NewApp({.run = *run,
                                          .instance = run->At(0),
                                          .parameters = resolved,
                                          .environment = assembly_.accounts.envVars})
                                 ->Run();
        return outcome.error + json::Text(outcome.output);
    };
    EXPECT_EQ(tell(R"({"key":"n"})"), "3");
    EXPECT_EQ(tell(R"({"key":"t"})"), R"("3")");
    EXPECT_EQ(tell(R"({"key":"n","operation":"set","value":"abc"})"), "abc is not number formatnull");
    // Setting a variable puts out null; the new value shows only in the get that follows.
    EXPECT_EQ(tell(R"({"key":"n","operation":"set","value":4.5})"), "null");
    EXPECT_EQ(tell(R"({"key":"n","operation":"get"})"), "4.5");
    EXPECT_EQ(tell(R"({"key":"x"})"), "x is not existnull");
}

TEST_F(NodesTest, ChildWorkflowsMustBeEnabledAndOfTheProject) {
    // Stores a child with nothing but a start node and returns its id, which the database chose.
    const auto store = [&](const char* project, bool enabled) {
        workflows::WorkflowData document;
        document.name = "child";
        document.enabled = enabled;
        document.engine = runs::kStandard;
        document.apps.push_back(Node("s", "start-trigger"));
        return assembly_.workflows.store.Store(workflows::MakeWorkflow(project, "ann", document, Types()), "", "ann")
            .id;
    };
    const auto node = [](std::int64_t id, const std::string& operation) {
        return Node("a", "workflow-execute",
                    R"({"operation":")" + operation + R"(","child_workflow_id":")" + std::to_string(id) + R"("})");
    };
    const std::int64_t off = store("p", false);
    // Enabled, so that the project is the only reason left to refuse it: Begin puts the parent
    // into "p".
    const std::int64_t foreign = store("q", true);
    const std::int64_t child = store("p", true);
    const std::string refused = "refused App Name:Node a,Template: workflow-execute,error:";
    EXPECT_EQ(Tell(*Begin(node(99, "sync"))), refused + "99 not exist!");
    EXPECT_EQ(Tell(*Begin(node(off, "sync"))), refused + std::to_string(off) + " is not enabled!");
    EXPECT_EQ(Tell(*Begin(node(foreign, "sync"))), refused + std::to_string(foreign) + " is not permitted!");

    for (const char* operation : {"sync", "async"}) {
        const bool waits = operation == std::string("sync");
        // The operation doubles as the uid, which keeps the two parents and their links to
        // children apart.
        const auto parent = Begin(node(child, operation), {.workflowId = 7, .uid = operation});
        // Begin makes the parent in memory only, so its open record is inserted by hand before the
        // step.
        assembly_.databases->Main().Write([&](storage::Connection& connection) {
            runs::OpenRun row = parent->OpenRecord();
            connection.Insert(row);
        });
        const std::string started = Tell(*parent);
        // The link is found by the key of the parent's instance, which is also how a repeated step
        // can meet the child it has already started.
        const auto link = runs_.Reader().GetSubExecution(parent->KeyOf(parent->At(0))).value();
        EXPECT_EQ(started, (waits ? "waits" : "done") + (R"( {"childExecutionUid":")" + link.cUid) +
                               R"(","childStatus":"doing","childOutput":null})");
        // Nothing has changed, so the second step must describe the same child with the same uid.
        EXPECT_EQ(Tell(*parent), started) << "the child has not ended";
        // Plays the end of the child by writing its result into the link, since no driver runs it
        // here.
        assembly_.databases->Main().Write([&](storage::Connection& connection) {
            connection.Update<runs::SubExecution>("c_status=?, c_output=?, c_end=? where id=?", "done", "[1]", "error",
                                                  link.id);
        });
        const json::Value output = Step(*parent).output;
        // The synchronous parent now gives the child's output, and as status the value of c_end,
        // "error", not the "done" in c_status. The asynchronous one does not follow its child and
        // still says "doing".
        EXPECT_EQ(json::Text(output.at("childOutput")), waits ? "[1]" : "null");
        EXPECT_EQ(json::Text(output.at("childStatus")), waits ? "\"error\"" : "\"doing\"");
    }
    // One child for each operation, although each parent was stepped three times.
    EXPECT_EQ(runs_.Owned().Count(), 2u);
}

TEST_F(NodesTest, JoinsWaitForTheRightBranches) {
    // The nodes before the join, each with the states of its passes.
    using Passes = std::vector<Status>;
    // For "all", a branch without any pass holds the join back, and so does a pass in Doing,
    // whether it is the first or the last; Ignore counts as ended. For "any", a cancelled branch
    // is not enough, but one that is done is. "selected" looks at the listed nodes alone: with "1"
    // in the list the join starts though node 2 has no pass. Without a relation one finished
    // branch suffices.
    const struct {
        const char* parameters;
        Passes first;
        Passes second;
        bool starts;
    } cases[] = {
        {R"({"relation":"all"})", {Status::Done}, {}, false},
        {R"({"relation":"all"})", {Status::Done}, {Status::Ignore}, true},
        {R"({"relation":"all"})", {Status::Done}, {Status::Done, Status::Doing}, false},
        {R"({"relation":"all"})", {Status::Done}, {Status::Doing, Status::Done}, false},
        {R"({"relation":"all"})", {Status::Error}, {Status::Done}, true},  // its failures are ignored
        {R"({"relation":"all"})", {Status::Done}, {Status::Error}, false},
        {R"({"relation":"any"})", {Status::Cancel}, {Status::Done}, true},
        {R"({"relation":"any"})", {Status::Cancel}, {Status::Todo}, false},
        {R"({"relation":"selected","prev_instid_list":["2","other"]})", {Status::Done}, {}, false},
        {R"({"relation":"selected","prev_instid_list":["1"]})", {Status::Done}, {}, true},
        {"{}", {Status::Done}, {}, true},
    };
    for (const auto& one : cases) {
        workflows::WorkflowData document;
        document.apps = {Node("1", "do-nothing"), Node("2", "do-nothing"),
                         Node("join", "aggregation-condition", one.parameters)};
        // Set for the first node only, so the same Error lets the join start when it is in first
        // and holds it back when it is in second.
        document.apps[0].errorHandler.operation = "ignore";
        document.apps[0].connections = document.apps[1].connections = {"join"};
        runs::Run run({}, std::make_shared<const workflows::Definition>(document, Types()));
        for (const auto& [node, passes] : {std::pair(0, one.first), {1, one.second}})
            for (const Status status : passes)
                run.Queue({.node = node, .index = run.NextIndex(node), .status = status});
        // The passes were queued by hand, so the branches are counted once all are in and before
        // the join, node 2, is asked.
        engine::CountBranches(run, assembly_.factory);
        EXPECT_EQ(assembly_.factory.MayStart(run, 2), one.starts) << one.parameters;
    }
}

TEST_F(NodesTest, AKindThatKeepsSomethingSaysSoInItsDescription) {
    // Deriving from engine::Waits marks a class whose nodes may wait. Cancelled belongs to that
    // role and is empty here, because Keeper stores nothing that would need clearing.
    struct Keeper final : engine::BaseApp, engine::Waits {
        using BaseApp::BaseApp;
        engine::Outcome Run() override { return Wait(); }
        static void Cancelled(storage::Connection&, const runs::InstanceKey&, runs::CancelReason) {}
    };
    // The same class is accepted for one kind and refused for the other: the factory holds the
    // class against the description of the kind, so a mismatch shows when the class is added and
    // not first in a run.
    EXPECT_NO_THROW(assembly_.factory.Add<Keeper>("form-task"));
    EXPECT_THROW(assembly_.factory.Add<Keeper>("interval"), std::logic_error);
}

}  // namespace
}  // namespace server
