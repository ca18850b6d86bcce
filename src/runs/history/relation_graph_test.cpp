/*
 * Stores runs that name their parents by uid, asks GetExecutionRelationGraph for one run and
 * compares the answer. Store writes a bare row, in project "p" unless told otherwise. Tell asks on
 * behalf of "p" and flattens the graph to one string, so the expected strings fix the order of
 * nodes and edges as well as their content.
 */
#include "runs/history/relation_graph.h"

#include <gtest/gtest.h>

#include "runs/records/execution.h"
#include "runs/records/sub_execution.h"
#include "runs/schema.h"
#include "storage/test_database.h"

namespace runs {
namespace {

class RelationGraphTest : public testing::Test {
protected:
    RelationGraphTest() { databases_.Main().Prepare(Tables()); }

    void Store(const std::string& uid, const std::string& parent, const std::string& project = "p",
               const std::string& repeats = "") {
        databases_.Main().Write([&](storage::Connection& connection) {
            Execution run{.uid = uid,
                          .pUid = parent,
                          .firstUid = repeats,
                          .project = project,
                          .pNodeId = "http",
                          .pNodeName = "Ask"};
            connection.Insert(run);
        });
    }
    // "parent>child" for each edge, after the nodes.
    std::string Tell(const std::string& uid) {
        const ExecutionRelationGraph graph = GetExecutionRelationGraph(databases_, "p", uid);
        std::string told;
        for (const auto& node : graph.nodes) told += node.executionUid + (node.isCurrent ? "! " : " ");
        for (const auto& edge : graph.edges) told += edge.source + ">" + edge.target + " ";
        return told;
    }

    // Declared before the databases, which are opened from it and must be closed before it goes.
    const storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
};

TEST_F(RelationGraphTest, ShowsWhoStartedWhom) {
    Store("grandparent", "");
    Store("parent", "grandparent");
    Store("current", "parent");
    Store("child", "current");
    Store("grandchild", "child");
    Store("second child", "current");
    Store("stranger", "current", "q");
    Store("behind the stranger", "stranger");
    // Its parent is the current run, but it also names "child" as the run it repeats. That keeps
    // it out of the graph of "current", and leaves it alone in its own.
    Store("repetition", "current", "p", "child");
    EXPECT_EQ(Tell("current"),
              "current! parent grandparent child grandchild second child "
              "parent>current grandparent>parent current>child child>grandchild current>second child ");
    // The parent belongs to project "q", so the way up ends at once, though "current" lies beyond
    // it.
    EXPECT_EQ(Tell("behind the stranger"), "behind the stranger! ");
    EXPECT_EQ(Tell("repetition"), "repetition! ");
    // An empty uid gives an empty graph, while an unknown one throws.
    EXPECT_EQ(Tell(""), "");
    EXPECT_THROW(Tell("stranger"), base::Error);
    EXPECT_THROW(Tell("nobody"), base::Error);
}

TEST_F(RelationGraphTest, NamesTheNodeThatCalled) {
    Store("parent", "");
    Store("by a node", "parent");
    Store("by its address", "parent");
    databases_.Main().Write([](storage::Connection& connection) {
        // Only this child gets a link row, whose name and node go into the edge. The other edge
        // falls back on what Store put into the child's own row, "http" and "Ask".
        SubExecution link{.pUid = "parent", .pName = "Start it", .pNodeId = "n1", .cUid = "by a node"};
        connection.Insert(link);
    });
    EXPECT_EQ(json::Text(json::ToValue(GetExecutionRelationGraph(databases_, "p", "parent").edges)),
              R"([{"source":"parent","target":"by a node","type":"sub_workflow","nodeInstId":"n1",)"
              R"("nodeName":"Start it"},{"source":"parent","target":"by its address","type":"api_request",)"
              R"("nodeInstId":"http","nodeName":"Ask"}])");
}

TEST_F(RelationGraphTest, HasAnEnd) {
    // Callers name their parent themselves, so it may be anybody.
    Store("a", "b");
    Store("b", "a");
    Store("self", "self");
    // The parent b names a as its own parent. That closes the circle with a second edge, but a
    // isn't listed twice.
    EXPECT_EQ(Tell("a"), "a! b b>a a>b ");
    EXPECT_EQ(Tell("self"), "self! self>self ");

    for (int number = 0; number < 200; ++number) Store(std::to_string(number), std::to_string(number - 1));
    const ExecutionRelationGraph graph = GetExecutionRelationGraph(databases_, "p", "100");
    // Of the 200 runs in the chain 102 are shown, so a long chain is cut. They are joined by 101
    // edges.
    EXPECT_EQ(graph.nodes.size(), 1U + 50 + 51);
    EXPECT_EQ(graph.edges.size(), graph.nodes.size() - 1) << "no edge leads to a run that isn't shown";
}

}  // namespace
}  // namespace runs
