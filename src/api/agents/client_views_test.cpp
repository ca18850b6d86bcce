/*
 * Holds the views to exact texts, since pages read them by member and mark. Tool calls go through
 * Shown, which sends one call both as a stored row and as a live event and wants the same out of
 * both. Metadata are checked on rows alone, answers through ShownAnswer. Beside what must vanish
 * stand texts that look much like it and must come through untouched.
 */
#include "api/agents/client_views.h"

#include <gtest/gtest.h>

#include <chrono>

namespace api {
namespace {

constexpr const char* kData = "[Data retrieved successfully, content omitted for display]";
// JSON within a JSON string, with words before it. The blanks around the name, the connection
// named twice, the empty connection and the empty second app are there to be cleaned up.
constexpr const char* kWorkflow =
    R"({"workflow_json":"Here: {\"workflowId\":7,\"name\":\" Report \",\"engine\":\"fast\",\"apps\":[)"
    R"({\"instId\":\"a\",\"template\":\"cron\",\"connections\":[\" b\",\"b\",\"\"],\"positions\":[1,2.5]},{}]}"})";

struct Call {
    std::string arguments;
    std::string result;
};
// Row and event are built from the same three texts, so a rule added to only one of the two views
// fails here for whatever tool a test names.
Call Shown(const std::string& tool, const std::string& arguments, const std::string& result) {
    agents::AgentMessage row{.role = "tool", .toolName = tool, .toolArgs = arguments, .toolResult = result};
    ShowMessage(row);
    json::Object event{{"toolName", tool}, {"toolArgs", arguments}, {"result", result}};
    ShowEvent("tool_call", event);
    EXPECT_EQ(event["toolArgs"].as_string(), row.toolArgs);
    EXPECT_EQ(event["result"].as_string(), row.toolResult);
    return {row.toolArgs, row.toolResult};
}

TEST(ClientViewsTest, AWorkflowBecomesItsPreview) {
    // The answer's id 9 wins over the workflow's own 7. nodeCount is 2 although the empty app
    // gives no node, " b", "b" and "" become one "b", and the node without a name takes its
    // template's.
    EXPECT_EQ(Shown("create_workflow", kWorkflow, R"({"response":{"id":9,"enabled":false,"triggerUrl":"http://x"}})")
                  .arguments,
              R"({"workflowPreview":{"action":"create","id":9,"name":"Report","enabled":false,"engine":"fast",)"
              R"("triggerUrl":"http://x","nodeCount":2,)"
              R"("nodes":[{"id":"a","name":"cron","template":"cron","to":["b"],"x":1,"y":2.5}]}})");
    // After a refusal there is no id in the answer. The 7 from the arguments must then not pass
    // for a created workflow, but still tells which one was to be modified.
    const std::string refused = R"({"response":{"error":{"code":"x","message":"No name"}}})";
    EXPECT_EQ(Shown("create_workflow", kWorkflow, refused).arguments.find("\"id\":7"), std::string::npos);
    EXPECT_NE(Shown("modify_workflow", kWorkflow, refused).arguments.find(R"("id":7)"), std::string::npos);
    EXPECT_EQ(Shown("create_workflow", R"({"workflow_json":"nothing"})", "").arguments,
              R"({"workflow_json":"[Workflow JSON omitted for display]"})");
}

TEST(ClientViewsTest, BulkyDataIsLeftOut) {
    // 5006 characters that name "apps". Size alone does not count for a result: the 6000 letters
    // below stay, while get_workflow loses even "short".
    const std::string bulk = "\"apps\"" + std::string(5000, ' ');
    EXPECT_EQ(Shown("get_workflow", "{}", "short").result, kData);
    EXPECT_EQ(Shown("list_workflows", "{}", bulk).result, kData);
    EXPECT_EQ(Shown("bash", bulk, "done").arguments, R"({"args":"[Tool arguments omitted for display]"})");
    EXPECT_EQ(Shown("bash", "{}", std::string(6000, 'x')).result.size(), 6000u);

    // The row names no tool itself; the result to hide belongs to a nested call in its metadata.
    agents::AgentMessage row{.role = "tool",
                             .metadata = R"({"children":[{"toolKey":"get_execution","result":"x"}],"status":"done"})"};
    ShowMessage(row);
    EXPECT_NE(row.metadata.find(kData), std::string::npos);
}

TEST(ClientViewsTest, MetadataTellWhatPagesWouldHaveToReadInTheTexts) {
    // Takes the row by value, as ShowMessage changes it in place.
    const auto shown = [](agents::AgentMessage row) {
        ShowMessage(row);
        return row.metadata;
    };
    EXPECT_EQ(shown({.role = "assistant", .content = "_[User stopped the agent]_"}), R"({"status":"stopped"})");
    EXPECT_EQ(shown({.role = "assistant", .content = "Done."}), "");
    EXPECT_EQ(shown({.role = "tool", .toolName = "bash", .toolArgs = R"({"value":"[redacted]"})"}),
              R"({"hasSummary":true})");

    // Both end in 16 hex digits. The row below has the older path in its arguments and both in its
    // result, and the last one counts, cut down to start at "teams/goal/" or "goal/". Four digits,
    // as in "goal/0123", are no match.
    const std::string older = "/srv/space/p/goal/0123456789abcdef";
    const std::string latest = "/srv/space/p/teams/goal/fedcba9876543210";
    EXPECT_EQ(shown({.role = "tool", .toolArgs = "ls " + older, .toolResult = older + "/a\n" + latest + "/b"}),
              R"({"goal":"teams/goal/fedcba9876543210"})");
    EXPECT_EQ(shown({.role = "tool", .toolResult = "/srv/space/p/goal/0123 has none"}), "");
    // The row of a call may have lost the end of a long command.
    EXPECT_EQ(
        shown({.role = "assistant", .metadata = R"({"tool_calls":[{"id":"a","arguments":{"x":")" + older + "\"}}]}"}),
        R"({"tool_calls":[{"id":"a","arguments":{"x":")" + older + R"("},"goal":"goal/0123456789abcdef"}]})");
}

TEST(ClientViewsTest, AnAnswerHidesOnlyWorkflowsAndRuns) {
    constexpr std::string_view kHidden = "`[Internal data omitted for display]`";
    // The "}" inside a string must not be taken for the end of the object.
    const std::string workflow = R"({"workflowId": 3, "apps": [{"instId": "a", "runtime": {"output": ["}"]}}]})";
    // H stands for the mark. A code fence goes along with its JSON, a list of two workflows gets
    // one mark, and "[1]" and "{x}" stay.
    const std::pair<std::string, std::string> cases[] = {
        {workflow, "H"},
        {"Done. \n" + workflow + "\n\nCall it.", "Done.\n\nH\n\nCall it."},
        {"It is:\n```json\n" + workflow + "\n```\nCall it.", "It is:\n\nH\n\nCall it."},
        {"[1] Both: [" + workflow + "," + workflow + "]. {x}", "[1] Both:\n\nH\n\n. {x}"},
        {json::Text({{"workflow_json", workflow}}), "H"},
        {json::Text({{"error", nullptr}, {"response", json::Parse(workflow)}}), "H"},
    };
    // Copies each pair, so that the mark can be put into `expected` while the table stays const.
    for (auto [text, expected] : cases) {
        if (const std::size_t at = expected.find('H'); at != expected.npos) expected.replace(at, 1, kHidden);
        EXPECT_EQ(ShownAnswer(text), expected);
    }
    // Near misses: other members, "apps" with plain names in it, a broken piece of JSON, and
    // blanks alone, which are not trimmed either.
    for (const char* const text :
         {"Set this:\n```json\n{\n  \"timeout\": 5,\n  \"language\": \"de\"\n}\n```\nThen save.",
          "{\n  \"params\": [1]\n}\nis all.", "The key \"apps\": [ lists them.", "{\"apps\": [\"mail\"]}",
          "\n  \"runtime\": {", "See [[> here", "  \n"})
        EXPECT_EQ(ShownAnswer(text), text);
}

TEST(ClientViewsTest, BracketsWithoutEndTakeNoTime) {
    // Looking for the end anew from each of the two million brackets would take quadratic time;
    // the limit of two seconds catches that.
    const std::string open = std::string(2'000'000, '[') + " {\"a\": ";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ShownAnswer(open), open);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

}  // namespace
}  // namespace api
