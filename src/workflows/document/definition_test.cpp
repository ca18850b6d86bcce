/*
 * Checks what a definition derives from small documents that Node and Catching build: loops,
 * joins, entries of circles, ways of caught failures, the start, and the parameters to resolve.
 * Several tests gather the ids of matching nodes into one string, so the expected letters stand in
 * the order of the document. Plain numbers for nodes are their places in `apps`. Other tests cover
 * Graph with large inputs and the text of a document.
 */
#include "workflows/document/definition.h"

#include <gtest/gtest.h>

#include "workflows/document/test_types.h"

namespace workflows {
namespace {

// The connections are ids, which may name nodes that come later in the document or none at all.
AppData Node(std::string id, std::vector<std::string> connections = {}, std::string kind = "do-nothing") {
    AppData app;
    app.instId = std::move(id);
    app.template_ = std::move(kind);
    app.connections = std::move(connections);
    return app;
}

TEST(Definition, KnowsJoinsAndLoops) {
    //  a -> b -> c -> d -> b,  c -> e,  a -> e twice,  f -> f,  e -> nowhere
    WorkflowData document;
    // The places are a 0, b 1, c 2, d 3, e 4, f 5, and 6 for the second b, to which no connection
    // leads because "b" means the first.
    document.apps = {
        Node("a", {"b", "e", "e"}), Node("b", {"c"}), Node("c", {"d", "e"}), Node("d", {"b"}), Node("e", {"gone", ""}),
        Node("f", {"f"}),           Node("b")};
    const Definition definition(document, TestTypes());

    std::string loops, joins;
    for (const auto& node : definition.Nodes()) {
        if (node.isInLoop) loops += node.app->instId;
        if (node.isJoin) joins += node.app->instId;
    }
    // The second b would show as another letter at the end. f is in a loop by its connection to
    // itself.
    EXPECT_EQ(loops, "bcdf");
    // b is reached from a and d, e twice from a and once from c. f has a single connection, its
    // own, and so is no join.
    EXPECT_EQ(joins, "be");
    EXPECT_EQ(definition.Find("b"), 1);  // the first of two
    EXPECT_EQ(definition.Find("gone"), Definition::kUnknown);
    EXPECT_EQ(definition.Find(""), Definition::kUnknown);
    // Repeated connections and those to nowhere keep their places in `next`, while `previous` has
    // each origin once.
    EXPECT_EQ(definition.At(0).next, (std::vector<int>{1, 4, 4}));
    EXPECT_EQ(definition.At(4).next, (std::vector<int>{Definition::kUnknown, Definition::kUnknown}));
    EXPECT_EQ(definition.At(4).previous, (std::vector<int>{0, 2}));
    EXPECT_EQ(definition.At(5).previous, (std::vector<int>{5}));
}

TEST(Definition, KnowsWhatComesBehindInAPass) {
    //  a -> outer -> inner -> x -> y -> inner,  y -> z -> outer,  z -> end,  l <-> r are entered from both sides
    WorkflowData document;
    document.apps = {
        Node("a", {"o", "l", "r"}), Node("o", {"i"}), Node("i", {"x"}), Node("x", {"y"}), Node("y", {"i", "z"}),
        Node("z", {"o", "e"}),      Node("e"),        Node("l", {"r"}), Node("r", {"l"})};
    const Definition definition(document, TestTypes());
    std::string entries;
    for (const auto& node : definition.Nodes())
        entries += node.entry == Definition::kUnknown ? "-" : definition.At(node.entry).app->instId;
    // The inner circle i, x, y goes by i, though y is also in the outer one of o. For l and r
    // there is no entry, as a leads to both and neither dominates the other.
    EXPECT_EQ(entries, "-oiiio---");
    EXPECT_TRUE(definition.IsInCircle(definition.Find("x"), definition.Find("o")));
    EXPECT_FALSE(definition.IsInCircle(definition.Find("z"), definition.Find("i")));
    const auto behind = [&](std::string_view other) {
        std::string ids;
        for (const auto& node : definition.Nodes())
            if (definition.IsBehind(definition.Find(node.app->instId), definition.Find(other))) ids += node.app->instId;
        return ids;
    };
    // From x the way goes by y and z to o and e, and ends before i, which would begin a new pass
    // of the inner circle. o counts, since it is outside that circle.
    EXPECT_EQ(behind("x"), "oyze");
    EXPECT_EQ(behind("i"), "oxyze");
    // Here the circle is the outer one, so its entry o is closed and only e is left.
    EXPECT_EQ(behind("z"), "e");
    // In a circle without an entry nothing counts as behind.
    EXPECT_EQ(behind("l"), "");
    EXPECT_EQ(behind("a"), "oixyzelr");
}

// Sets both things a catcher needs: the policy and the id of the branch.
AppData Catching(AppData node, std::string branch) {
    node.errorHandler.operation = "catch";
    node.parameters["exception_branch"] = std::move(branch);
    return node;
}

TEST(Definition, FollowsCaughtFailures) {
    //  start -> pick -> get -> put -> pick; the failure of get leads to r, and r to put.  l and err lead there, too,
    //  but no run does so from its start.  A circle may go back to its start.
    WorkflowData document;
    document.apps = {Node("start", {"pick"}, "start-trigger"),
                     Node("pick", {"get"}),
                     Catching(Node("get", {"put"}), "r"),
                     Node("put", {"pick"}),
                     Node("r", {"put"}),
                     Node("l", {"put"}),
                     Node("err", {"put"}, "error-trigger")};
    const Definition circle(document, TestTypes());
    EXPECT_EQ(circle.At(2).catcher, 4);
    // If the connections from l and err counted, put could be reached without pick, and pick would
    // no longer be an entry.
    EXPECT_EQ(circle.At(3).entry, 1);
    EXPECT_TRUE(circle.IsBehind(3, 2));   // put, get
    EXPECT_TRUE(circle.IsBehind(4, 2));   // r, get
    // pick begins the next pass, so it isn't behind get although the connections lead there.
    EXPECT_FALSE(circle.IsBehind(1, 2));  // pick, get
    // The definition above has its own copy of the document, so this changes only the one built
    // next. The circle now begins at start, with place 0.
    document.apps[3].connections = {"start"};
    EXPECT_EQ(Definition(document, TestTypes()).At(3).entry, 0);
}

TEST(Definition, KnowsWhereFailuresJoinOtherBranches) {
    //  a -> b -> end, a -> c, error -> rescue;  the failures of b and c lead to others
    WorkflowData document;
    // Builds the same document anew for each pair of catchers and returns the nodes marked with
    // joinsFailures.
    const auto joins = [&](const std::string& of_b, const std::string& of_c) {
        document.apps = {Node("a", {"b", "c"}, "start-trigger"),
                         Node("error", {"rescue"}, "error-trigger"),
                         Catching(Node("b", {"end"}), of_b),
                         Catching(Node("c"), of_c),
                         Node("end"),
                         Node("rescue")};
        std::string ids;
        const Definition definition(document, TestTypes());
        for (const auto& node : definition.Nodes())
            if (node.joinsFailures) ids += node.app->instId;
        return ids;
    };
    // b leads to end by its connection, and the failure of c comes there as a second branch.
    // rescue isn't listed, since no start leads to it.
    EXPECT_EQ(joins("rescue", "end"), "end");
    EXPECT_EQ(joins("rescue", "rescue"), "");  // it begins for each failure
    // "gone" names no node. The failure of c leads back to a, which closes a circle, so a may run
    // repeatedly and isn't a join.
    EXPECT_EQ(joins("gone", "a"), "");         // it tries again
}

TEST(Graph, TakesLongChainsAndDenseGraphs) {
    WorkflowData chain;
    // The last node connects to "200000", which doesn't exist, so the chain is open. Its length
    // would be a danger for a walk that calls itself for each node.
    for (int i = 0; i < 200'000; ++i) chain.apps.push_back(Node(std::to_string(i), {std::to_string(i + 1)}));
    EXPECT_FALSE(Graph(chain.apps).inLoop[0]);
    // One connection from the end to the beginning puts the whole chain into a loop.
    chain.apps.back().connections = {"0"};
    EXPECT_TRUE(Graph(chain.apps).inLoop[100'000]);

    // Up to 400,000 connections with a vast number of different ways, so a search that tried each
    // way would not finish.
    WorkflowData dense;  // each to the 200 after it; one way back
    for (int i = 0; i < 2'000; ++i) {
        dense.apps.push_back(Node(std::to_string(i)));
        for (int to = i + 1; to <= i + 200; ++to) dense.apps.back().connections.push_back(std::to_string(to));
    }
    EXPECT_FALSE(Graph(dense.apps).inLoop[1]);
    // Nodes 500 to 1000 can now reach themselves. 499 leads into the loop but nothing leads back
    // to it, and 1001 is only led to.
    dense.apps[1'000].connections.push_back("500");
    const Graph graph(dense.apps);
    EXPECT_FALSE(graph.inLoop[499]);
    EXPECT_TRUE(graph.inLoop[500]);
    EXPECT_TRUE(graph.inLoop[1'000]);
    EXPECT_FALSE(graph.inLoop[1'001]);
}

TEST(Definition, BeginsAtTheLastStart) {
    WorkflowData document;
    document.apps = {Node("e", {}, "error-trigger"), Node("c", {}, "crontab"), Node("n"),
                     Node("s", {}, "start-trigger"), Node("x", {}, "error-trigger")};
    document.apps[1].parameters = {{"allow_repeated", false}};
    const Definition definition(document, TestTypes());
    EXPECT_EQ(definition.StartNode(""), 3);
    EXPECT_EQ(definition.StartNode("n"), 2);
    EXPECT_EQ(definition.ErrorTrigger(), 4);
    // The setting that forbids stands at c, which isn't the live start, and so has no effect.
    EXPECT_TRUE(definition.AllowsRepeatedRuns());
    try {
        definition.StartNode("gone");
        FAIL();
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "can not find start app");
    }
    // After the swap c comes last of the two starts, and its false counts.
    std::swap(document.apps[1], document.apps[3]);
    EXPECT_FALSE(Definition(document, TestTypes()).AllowsRepeatedRuns());
    // Neither an error trigger nor a node of an unknown kind can serve as the live start, so an
    // empty id finds nothing.
    document.apps = {Node("e", {}, "error-trigger"), Node("u", {}, "no-such-kind")};
    EXPECT_THROW(Definition(document, TestTypes()).StartNode(""), base::Error);
}

TEST(Definition, FindsWhatMustBeResolved) {
    WorkflowData document;
    document.apps = {Node("a")};
    document.apps[0].parameters = json::Parse(R"({
        "number": 5, "plain": "x", "empty": [], "text": "{{b}}!", "object": {"in": "{{b}}"}, "flat": ["x", 1],
        "list": ["x", "{{b}}", {"name": "n", "value": "{{b.c}}"}]})")
                                      .get_object();
    const Definition definition(document, TestTypes());
    const auto& node = definition.At(0);
    EXPECT_EQ(json::Text(node.parameters.at("empty")), "null");
    EXPECT_EQ(json::Text(node.parameters.at("list")), R"(["x","{{b}}",{"name":"n","value":"{{b.c}}"}])");
    // Only "text" and "list" are found, in the order of the parameters. The expression in "object"
    // is left as it stands, because objects are searched only inside lists.
    ASSERT_EQ(node.expressions.size(), 2u);
    EXPECT_EQ(node.expressions[0].key, "text");
    // "{{b}}!" splits into the expression and the "!" behind it.
    EXPECT_EQ(std::get<Template>(node.expressions[0].value).pieces.size(), 2u);
    EXPECT_EQ(node.expressions[1].key, "list");
    const auto& list = std::get<std::vector<Definition::Parameter::Element>>(node.expressions[1].value);
    // The plain "x" has an element, too, with its value and no pieces, so the places match those
    // of the list.
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(json::Text(list[0].value), R"("x")");
    EXPECT_TRUE(list[0].text.pieces.empty());
    EXPECT_TRUE(list[1].text.IsWhole());
    ASSERT_EQ(list[2].members.size(), 1u);
    // Only the member with an expression is listed; "name" is found in the element's value.
    EXPECT_EQ(list[2].members[0].first, "value");
    EXPECT_EQ(json::Text(list[2].value), R"({"name":"n","value":"{{b.c}}"})");
}

TEST(Document, HasOneTextWhateverTheOrderOfItsParameters) {
    // The number is 2^53 + 1, which a double can't hold, so the test would notice if it went
    // through one on the way.
    const auto one = ReadDocument(
        R"({"name":"n","apps":[{"instId":"a","parameters":{"b":{"z":1,"y":[{"d":1,"c":2}]},"a":9007199254740993},
                                      "runtime":{"status":"","output":[{"b":1,"a":2}]}}]})");
    const auto other =
        ReadDocument(R"({"apps":[{"parameters":{"a":9007199254740993,"b":{"y":[{"c":2,"d":1}],"z":1}},"instId":"a",
                                        "runtime":{"output":[{"a":2,"b":1}],"status":""}}],"name":"n"})");
    const std::string text = DocumentText(one);
    // The keys of objects are put in order at each depth, also within lists and in the output of a
    // step.
    EXPECT_EQ(text, DocumentText(other));
    EXPECT_EQ(text, DocumentText(ReadDocument(text)));
    EXPECT_NE(text.find(R"("parameters":{"a":9007199254740993,"b":{"y":[{"c":2,"d":1}],"z":1}})"), std::string::npos);
    // Fields of the runtime that the input lacks are written with empty values, unlike the
    // optional ones below, which are left out.
    EXPECT_NE(text.find(R"("runtime":{"parameters":{},"output":[{"a":2,"b":1}],"startAt":"")"), std::string::npos);
    for (const char* optional : {"\"ico\"", "\"themeId\"", "\"stickyNotes\""})
        EXPECT_EQ(text.find(optional), std::string::npos) << optional;
}

}  // namespace
}  // namespace workflows
