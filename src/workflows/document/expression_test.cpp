/*
 * Checks how text is cut into plain pieces and expressions, and which node ids are gathered from
 * them. Show turns the pieces into one string, so that a case is a pair of strings.
 */
#include "workflows/document/expression.h"

#include <gtest/gtest.h>

#include <map>

#include "base/files/files.h"
#include "workflows/document/document.h"

namespace workflows {
namespace {

// Expressions in angle brackets, pieces apart by "|".
std::string Show(std::string_view text) {
    std::string shown;
    // "x {{ a }}" is shown as "x |<a>".
    for (const auto& piece : ParseTemplate(text).pieces)
        shown += (shown.empty() ? "" : "|") + (piece.isExpression ? "<" + piece.text + ">" : piece.text);
    return shown;
}

// The editor's tests read these cases, too.
TEST(Template, FindsExpressionsBetweenDoubleBraces) {
    constexpr const char* kFile = "src/workflows/document/expression_cases.json";
    const auto cases = base::ReadFile(kFile);
    ASSERT_TRUE(cases) << "run the tests from the folder that holds " << kFile;
    for (const auto& [text, expected] : json::To<std::map<std::string, std::string>>(json::Parse(*cases)))
        EXPECT_EQ(Show(text), expected) << text;
    // The byte E4 opens a three-byte UTF-8 sequence that nothing completes here, so it counts as
    // no letter and the braces remain plain text.
    EXPECT_EQ(Show("{{a.output.\xE4}}"), "{{a.output.\xE4}}");
    EXPECT_TRUE(ParseTemplate("{{a}}").IsWhole());
    EXPECT_FALSE(ParseTemplate("{{a}}{{b}}").IsWhole());
    EXPECT_FALSE(ParseTemplate(" {{a}}").IsWhole());
    EXPECT_FALSE(ParseTemplate("{{a/b}}").HasExpressions());
}

// The search must go on near where the last scan stopped. Scanning to the end again from each
// opening would make the time grow with the square of the length.
TEST(Template, ReadsLongTextsOfBracesInOnePass) {
    std::string text;
    for (int i = 0; i < 2'000'000; ++i) text += "{{a";
    EXPECT_FALSE(ParseTemplate(text).HasExpressions());
    EXPECT_FALSE(ParseTemplate(std::string(4'000'000, '{')).HasExpressions());
}

// Ids are expected in the order of first sight: n2 stands in the list and again in the stop
// condition, yet is named once, before n4. "var" is gathered like a node's id.
TEST(References, NameTheNodesOfParametersAndStopCondition) {
    AppData app;
    app.parameters = json::Parse(R"({
        "text": "{{n1.output.0.name}} {{n1.output.1}} {{}} {{node_id()}}",
        "list": ["{{n2}}", {"key": "{{ n3.a}}", "deep": ["{{no}}"]}, 5],
        "object": {"key": "{{no.a}}"},
        "variable": "{{var.local.count}}"})")
                         .get_object();
    app.loopHandler.stopCond.value1 = "{{n4.output.0}}";
    app.loopHandler.stopCond.value2 = "{{n2.output.0}}";
    EXPECT_EQ(GetAppDataExprNodeList(app), (std::vector<std::string>{"n1", "n2", "n3", "var", "n4"}));
}

}  // namespace
}  // namespace workflows
