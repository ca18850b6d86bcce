/*
 * Sends whole documents as JSON text through VerifyWorkflow and compares the message of the first
 * fault, "" for a document that passes. Apps and App build the JSON from strings, so that a case
 * shows just the ids, kinds and connections it is about. The kinds come from TestTypes, and "ours"
 * is the one custom kind that the project is said to know.
 */
#include "workflows/document/verify.h"

#include <gtest/gtest.h>

#include "workflows/document/test_types.h"

namespace workflows {
namespace {

// Also checks the code of the error, so the cases need to hold no more than the text. An exception
// other than base::Error is not caught and fails the test.
std::string Verify(const std::string& text, const char* language = "en") {
    // Static, so that the catalogues are built once and not again for each case.
    static const config::Catalogues texts;
    const json::Value body = json::Parse(text);
    try {
        VerifyWorkflow(
            body.get_object(), json::To<WorkflowData>(body), TestTypes(),
            [](const std::string& uid) { return uid == "ours"; }, texts, language);
        return {};
    } catch (const base::Error& error) {
        EXPECT_EQ(error.Code(), base::codes::kInvalidParams);
        return error.what();
    }
}

std::string Apps(const std::string& apps, const char* engine = "standard") {
    return R"({"name":"w","desc":"","engine":")" + std::string(engine) + R"(","apps":[)" + apps + "]}";
}

// The name is the id with an "N" in front, so a message shows which of the two it used. The
// connections are put in as raw JSON and need their own quotes.
std::string App(const std::string& id, const std::string& kind, const std::string& connections = "") {
    return R"({"name":"N)" + id + R"(","instId":")" + id + R"(","template":")" + kind + R"(","connections":[)" +
           connections + "]}";
}

TEST(Verify, NamesTheFirstFault) {
    // A valid start with a comma behind it, to which a case adds its own nodes. Without it, cases
    // that should pass would fail for want of a start.
    const std::string start = App("s", "start-trigger") + ",";
    const std::string longest(100, 'x');
    // Some cases hold the order of the checks: the error trigger connected to "gone" is reported
    // for the missing start, not for the missing target. The node "%s" of the kind "what" shows
    // that a value put into a message is not filled in again. The ids of 100 and 101 letters stand
    // on both sides of the limit.
    const std::pair<std::string, std::string> cases[] = {
        {Apps(App("s", "start-trigger", R"("a")") + "," + App("a", "IF", R"("s","a")")), ""},
        {R"({"name":"w","engine":"","apps":[]})", "desc field is required"},
        {R"({"desc":null,"engine":"","apps":[]})", "name field is required"},
        {Apps(App("   ", "start-trigger")), "N    InstId is required"},
        {Apps(start + App(longest, "do-nothing")), ""},
        {Apps(start + App(longest + "x", "do-nothing")), "N" + longest + "x: the InstId is longer than 100 characters"},
        {Apps(start + App("%s", "what")), "[APP]:N%s[what] is invalid"},
        {Apps(start + App("o", "ours") + "," + App("p", "ours"), "fast"), ""},
        {Apps(start + App("s", "do-nothing")), "[APP]:Ns[s] is not unique"},
        {Apps(start + App("a", "do-nothing", R"("s","s")")),
         "[APP]:Na[a] is not Parallel App, which is not allow to connect to more than 1 app to run parallel"},
        {Apps(start + App("i", "interval")), ""},
        {Apps(start + App("i", "interval"), "fast"), "APP:Ni[i] is not supported in sync-api workflow"},
        {Apps(start + App("w", "say"), "fast"), ""},
        {Apps(start + R"({"name":"Nw","instId":"w","template":"say","parameters":{"wait":true}})", "fast"),
         "APP:Nw[w] is not supported in sync-api workflow"},
        {Apps(start + App("c", "crontab")),
         "invalid workflow (more than two trigger app, not include trigger app), trigger list:Ns/Nc"},
        {Apps(start + App("c", "crontab") + "," + App("e", "error-trigger")), ""},
        {Apps(start + App("c", "crontab") + "," + App("e", "error-trigger") + "," + App("d", "sync-api")),
         "invalid workflow (more than one trigger app), trigger list :Ns/Nc/Nd"},
        {Apps(App("e", "error-trigger", R"("gone")")), "Invalid workflow (trigger app is required)"},
        {Apps(start + App("a", "do-nothing", R"("gone")")), "App[Na] goneNot Exist"},
    };
    for (const auto& [text, problem] : cases) EXPECT_EQ(Verify(text), problem) << text;
    // Without nodes there is nothing for the earlier checks to refuse, so the missing start is the
    // first fault, here in the language asked for.
    EXPECT_EQ(Verify(Apps(""), "de"), "Ungültiger Workflow (ein Auslöser ist erforderlich)");
}

}  // namespace
}  // namespace workflows
