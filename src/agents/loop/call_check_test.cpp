/*
 * Runs RefusalOf on one tool with a parameter of each kind and compares the whole refusal, or its
 * absence, for calls given as JSON.
 */
#include "agents/loop/call_check.h"

#include <gtest/gtest.h>

namespace agents {
namespace {

TEST(CallCheck, SaysWhatDoesNotFitTheTool) {
    const Tool tool{
        .name = "plant",
        .display = "",
        .description = "",
        .params = {{"what", true}, {"rows", false, "number"}, {"water", false, "boolean"}, {"beds", false, "array"}},
        .run = {}};
    constexpr std::string_view kKnown = " Its parameters: what, rows, water, beds.";
    // An empty second text means that the call is accepted. The first three show what is let
    // through: numbers and yes/no as strings, a list as plain text, and null or empty values, even
    // of unknown parameters.
    const std::pair<const char*, std::string> cases[] = {
        {R"({"what": {"a": 1}, "rows": " 3 ", "water": "Yes", "beds": "a, b", "more": null})", ""},
        {R"({"what": 0, "rows": 2.5, "water": false, "beds": [], "rest": ""})", ""},
        {R"({"what": "a", "rows": "", "water": null})", ""},
        {R"({"rows": 3, "name": "a"})", "Error: tool 'plant' is missing required parameter 'what'."},
        {R"({"what": "a", "input": {"b": 1}})", "Error: tool 'plant' has no parameter 'input'."},
        {R"({"what": "a", "rows": "three"})", "Error: parameter 'rows' of tool 'plant' must be of type number."},
        {R"({"what": "a", "water": "maybe"})", "Error: parameter 'water' of tool 'plant' must be of type boolean."},
        {R"({"what": "a", "beds": 7})", "Error: parameter 'beds' of tool 'plant' must be of type array."}};
    for (const auto& [args, refusal] : cases) {
        ToolCall call;
        call.args = json::Parse(args).as_object();
        EXPECT_EQ(RefusalOf(tool, call), refusal.empty() ? "" : refusal + std::string(kKnown)) << args;
    }
    ToolCall broken;
    // `args` stays empty here, so the required `what` is missing too. The expected text shows that
    // the unreadable JSON is reported before that.
    broken.unreadable = "incomplete JSON";
    EXPECT_EQ(RefusalOf(tool, broken),
              "Error: the arguments of tool 'plant' are not valid JSON: incomplete JSON." + std::string(kKnown));
}

}  // namespace
}  // namespace agents
