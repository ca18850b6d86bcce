/*
 * Checks that a large text comes back byte for byte from the data it was found in, and that texts
 * which couldn't are refused. A second test takes outputs through the stored form of their column
 * and back, among them some that look like that form.
 */
#include "runs/records/excerpt.h"

#include <gtest/gtest.h>

namespace runs {
namespace {

// Repeats the piece until the text is just large enough for an excerpt: "tea" gives 65,538 bytes,
// where 65,536 are needed.
std::string Long(std::string_view piece) {
    std::string text;
    while (text.size() < kLargeText) text += piece;
    return text;
}

TEST(Excerpt, GivesBackExactlyWhatStandsInTheData) {
    const std::string markup = Long("<a & b>");
    const struct {
        std::string data;
        std::string text;
        bool isFound;
    } cases[] = {
        {"{" + markup + "}", markup, true},
        {json::Text(json::Value(markup), json::Escape::Html), markup, true},
        {json::Text(json::Value(markup + "\\<"), json::Escape::Html), markup + "\\\\<", true},
        {json::Text(json::Value("\\u003c" + markup), json::Escape::Html), "\\\\u003c" + markup, true},
        // Nobody could tell which of the escapes were in the text.
        {json::Text(json::Value(markup), json::Escape::Html), "\\u003c" + markup.substr(1), false},
        {Long("ab"), Long("ab") + "c", false},
        {"short", "short", false},
        // MySQL would store three bytes for the first.
        {"\xff" + Long("ab"), Long("ab"), false},
        // Takes minutes where each place is compared by itself.
        {std::string(8 << 20, '['), std::string(4 << 20, '[') + "]", false},
    };
    for (const auto& [data, text, is_found] : cases) {
        const auto excerpt = FindExcerpt(data, text);
        ASSERT_EQ(excerpt.has_value(), is_found) << text.substr(0, 20);
        if (excerpt) {
            // Compared as a bool, so a failure prints the first 20 bytes and not two texts of 64
            // KB or more.
            EXPECT_TRUE(ReadExcerpt(data, *excerpt) == text) << text.substr(0, 20);
        }
    }
}

TEST(Excerpt, ARowKeepsEveryOutput) {
    const std::string mark(kExcerptMark);
    for (const std::string& output : {Long("tea"), std::string("tea"), std::string(), mark, mark + "{}", mark + mark}) {
        const Execution run{.triggerData = "[" + Long("tea") + "]", .workflowOutput = output};
        // Without a stored form the column holds the output itself, as for the short "tea",
        // although the data contain it.
        const std::string stored = StoredOutput(run).value_or(output);
        EXPECT_LT(stored.size(), 100U);
        EXPECT_EQ(ReadOutput(run.triggerData, stored), output);
    }
}

}  // namespace
}  // namespace runs
