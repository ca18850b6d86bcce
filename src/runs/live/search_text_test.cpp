/*
 * Checks the search text as exact strings, first for single JSON texts and then for a run with one
 * node. The run is changed step by step while `passes` stays the same, so each expectation builds
 * on the changes before it.
 */
#include "runs/live/search_text.h"

#include <gtest/gtest.h>

#include "workflows/document/test_types.h"

namespace runs {
namespace {

TEST(SearchText, HoldsTheValuesOfJson) {
    // The second case has 2^53 + 1, which a double can't hold. The third sits on the edge of the
    // time check: with a dash and a colon, 18 bytes stay and 19 are left out.
    const struct {
        const char* json;
        const char* text;
    } cases[] = {
        {R"({"city":"Berlin","n":3,"ok":true,"at":"2024-05-01 10:00:00","tags":["a","b"],"x":null})",
         "Berlin 3 true a b"},
        {R"([1000000, 0.5, 9007199254740993])", "1000000 0.5 9007199254740993"},
        {R"(["a-b:0123456789abcd", "a-b:0123456789abcde"])", "a-b:0123456789abcd"},
        {R"(["", []])", ""},
        {"no JSON", ""},
    };
    for (const auto& one : cases) EXPECT_EQ(FlattenJsonText(one.json), one.text) << one.json;
}

TEST(SearchText, BeginsWithTheLabelsAndEndsWithWholeCharacters) {
    Execution run{.uid = "1", .name = "Orders", .executor = "ada", .status = "done", .triggerApp = "sync-api"};
    EXPECT_EQ(ExtractSearchText(run), "Orders 1 done ada sync-api");

    workflows::WorkflowData document;
    document.apps = {{.instId = "a", .name = "Mail", .template_ = "do-nothing", .parameters = {{"to", "ida"}}}};
    runs::Run with_nodes(run, std::make_shared<workflows::Definition>(document, workflows::TestTypes()));
    with_nodes.Queue({.parameters = json::Object{{"to", "eve"}, {"cc", "ida"}},
                      .output = json::Array{"sent", 7},
                      .error = "2024-05-01 10:00:00 late"});
    const Passes passes(with_nodes);
    run.workflowOutput = R"(["sent", 7])";  // once is enough
    // The node's output "sent 7" is already there from the workflow's output. "ida" comes twice,
    // since values are compared as one part and "eve ida" was not there yet. The error stays
    // despite its time, because only JSON strings are checked for times.
    EXPECT_EQ(ExtractSearchText(run, &passes),
              "Orders 1 done ada sync-api sent 7 Mail do-nothing ida 2024-05-01 10:00:00 late eve ida");

    with_nodes.At(0).status = Status::Error;
    EXPECT_NE(ExtractSearchText(run, &passes).find("“Mail” failed"), std::string::npos);

    run.name = "";
    run.triggerData = "[\"";
    for (int character = 0; character < 3000; ++character) run.triggerData += "ä";
    run.triggerData += "\"]";
    const std::string text = ExtractSearchText(run, &passes);
    // Each "ä" has two bytes. If the first one starts at an even offset, the cut at 4000 falls
    // between two characters; at an odd offset it would split one, so the text ends at 3999.
    EXPECT_EQ(text.size(), 4000U - text.find("ä") % 2);
    EXPECT_TRUE(text.ends_with("ä"));
}

}  // namespace
}  // namespace runs
