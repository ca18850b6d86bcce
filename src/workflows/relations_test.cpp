/*
 * Checks which calls between stored workflows become edges, which of them lie on cycles, and which
 * workflows may ask a language model. A test stores workflows with Add and then passes the
 * database to the relation functions. The numbers in the tests are workflow ids, which count from
 * 1 in the order of the Add calls, so an Add put in between shifts the later ones.
 */
#include "workflows/relations.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "workflows/bindings/published_api.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflows.h"

namespace workflows {
namespace {

class RelationsTest : public testing::Test {
protected:
    RelationsTest() { databases_.Main().Prepare(Tables()); }

    // Each has an address, /v1/api/p/m/ID.
    void Add(std::vector<AppData> apps) {
        // Storing comes first, as the API row needs the new id twice: to point to the workflow and
        // as the last part of its address.
        const Workflow workflow =
            workflows_.Store(MakeWorkflow("p", "ann", {.name = "w", .apps = std::move(apps)}, TestTypes()), "", "ann");
        databases_.Main().Write([&](storage::Connection& connection) {
            API api{.workflowId = workflow.id, .project = "p", .module = "m", .function = std::to_string(workflow.id)};
            connection.Insert(api);
        });
    }
    // The kind serves as instance id, too, so nodes of one kind in a workflow share it.
    static AppData Node(const std::string& kind, const std::string& parameter, json::Value value) {
        return {.instId = kind, .template_ = kind, .parameters = {{parameter, std::move(value)}}};
    }
    static AppData Calls(json::Value id) { return Node("workflow-execute", "child_workflow_id", std::move(id)); }
    static AppData Asks(const std::string& url) {
        return Node("api-request", "url", json::Value(std::string_view(url)));
    }

    // "1>2 sub_workflow", with a "*" where the call lies on a cycle.
    std::vector<std::string> Edges() {
        // Keeps the order of the graph, so the tests fix that order as well.
        std::vector<std::string> edges;
        for (const RelationEdge& edge : GetWorkflowRelationGraph(databases_, types_, "p").edges)
            edges.push_back(fmt::format("{}>{} {}{}", edge.source, edge.target, edge.type, edge.inCycle ? "*" : ""));
        return edges;
    }

    // The server's own kinds, and one with a list of scripts.
    static NodeTypes Types() {
        // TestTypes() serves to make the documents, these types to read their calls.
        std::vector<base::EmbeddedFile> files(NodeTypeFiles().begin(), NodeTypeFiles().end());
        files.push_back(
            {"list.json", R"({"key":"scripts","settings":[{"key":"snippet_list","calls":"script_call"}]})"});
        return NodeTypes(files);
    }

    const NodeTypes types_ = Types();
    // The order matters: databases_ opens what home_ gives, workflows_ uses databases_, and they
    // go away in reverse.
    storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
    Workflows workflows_{databases_};
};

using Texts = std::vector<std::string>;

TEST_F(RelationsTest, FindCallsInDocuments) {
    const std::string twice = "get('/v1/api/p/m/2'); get(\"http://h/v1/api/p/m/3?x\"); get(`/v1/api/p/m/2`)";
    // The url leads to 2 only, as the address in its query doesn't count; the script leads to 2
    // and 3, the repeated 2 counting once. A child id may be text or a number, and 4.9 leads to 4,
    // but "x" and null lead nowhere.
    Add({Asks("http://h/v1/api/p/m/2?a=/v1/api/p/m/3"),
         Node("script-task", "code", json::Value(std::string_view(twice))),
         Node("scripts", "snippet_list", json::Array{"/v1/api/p/m/4", json::Object{{"c", "/v1/api/p/m/2"}}}),
         Calls("2"), Calls(3), Calls(4.9), Calls("99"), Calls("x"), Calls(nullptr)});
    // Workflows 2, 3 and 4 aren't stored yet, and a call to a missing one makes no edge.
    EXPECT_EQ(Edges(), Texts{});
    // None of these becomes an edge: they name workflow 2 itself, another project, no function, an
    // empty project, or nothing.
    Add({Asks("/v1/api/p/m/2"), Asks("/v1/api/q/m/1"), Asks("/v1/api/p/m"), Asks("/v1/api//m/1"), Asks("")});
    // The address of workflow 1 counts although an unusable one precedes it and another part
    // follows it.
    Add({Asks("/v1/api/p/ m/1"), Asks("/v1/api/x /v1/api/p/m/1/more"), Node("api-request", "url", 7)});
    // %6D is an escaped m, so this is the address of workflow 2.
    Add({Asks("http://h/v1/api/p/%6D/2")});
    EXPECT_EQ(Edges(),
              (Texts{"1>2 api_request", "1>2 script_call", "1>3 script_call*", "1>4 script_call", "1>2 sub_workflow",
                     "1>3 sub_workflow*", "1>4 sub_workflow", "3>1 api_request*", "4>2 api_request"}));
}

TEST_F(RelationsTest, MarkCycles) {
    // 2 and 3 call each other and 4 calls itself, which makes three calls on cycles. 1>2 and 3>4
    // only lead to a cycle and don't count.
    Add({Calls(2)});
    Add({Calls(3)});
    Add({Calls(2), Calls(4)});
    Add({Calls(4)});
    Add({});
    EXPECT_EQ(Edges(), (Texts{"1>2 sub_workflow", "2>3 sub_workflow*", "3>2 sub_workflow*", "3>4 sub_workflow",
                              "4>4 sub_workflow*"}));
    const auto graph = GetWorkflowRelationGraph(databases_, types_, "p");
    EXPECT_EQ(graph.cycleCount, 3);
    using accounts::Each;
    EXPECT_EQ(Each(graph.nodes, &RelationNode::inCycle), (std::vector{false, true, true, true, false}));
    EXPECT_EQ(Each(graph.nodes, &RelationNode::isEntry), (std::vector{true, false, false, false, false}));
    EXPECT_EQ(Each(graph.nodes, &RelationNode::isIsolated), (std::vector{false, false, false, false, true}));
    // A call to itself counts: 4 has two, from 3 and from itself.
    EXPECT_EQ(Each(graph.nodes, &RelationNode::inDegree), (std::vector<std::int64_t>{0, 2, 1, 2, 0}));
    EXPECT_TRUE(GetWorkflowRelationGraph(databases_, types_, "q").nodes.empty());
}

TEST_F(RelationsTest, TellWhoAsksAModel) {
    // 1 and 2 call each other, so the search must end on a cycle and still get from 1 over 3 to
    // the model in 4.
    Add({Calls(2), Asks("/v1/api/p/m/3")});
    Add({Calls(1)});
    Add({Node("script-task", "code", "get('/v1/api/p/m/4')")});
    Add({Node("llm", "input", "Which colour has the sky?")});
    Add({Node("do-nothing", "a", "b"), Calls(2), Calls(99)});
    // 6 calls itself and 7, and neither asks a model, so the search must end with a no.
    Add({Calls(6), Asks("/v1/api/p/m/7")});
    Add({});
    // This id is known only when the workflow runs, so the answer has to be yes.
    Add({Calls("{{start.output.0.Body.workflow}}")});
    const auto asks = [&](std::int64_t id) {
        return AsksModel(databases_, types_, "p", ReadDocument(workflows_.GetWorkflow(id).value().apps));
    };
    for (const std::int64_t id : {1, 2, 3, 4, 5, 8}) EXPECT_TRUE(asks(id)) << id;
    for (const std::int64_t id : {6, 7}) EXPECT_FALSE(asks(id)) << id;
}

}  // namespace
}  // namespace workflows
