#include "chat/bots/long_texts.h"

#include <gtest/gtest.h>

namespace chat {
namespace {

TEST(LongTextsTest, PiecesHoldTheWholeText) {
    const struct {
        std::string text;
        std::vector<std::string> expected;
        Markup markup = Markup::Markdown;
    } cases[] = {
        {"", {}},
        {"short", {"short"}},
        {"first line\nsecond line\nthird", {"first line", "second line\nthird"}},
        {"longer than one piece may be", {"longer than one pi", "ece may be"}},
        // Code stays code on both sides of a cut.
        {"```c\na*b*c;\nd*e*f;\n```\nend", {"```c\na*b*c;\n```", "```c\nd*e*f;\n```", "end"}},
        {"<b>one</b>\n<i>two\nand three</i>", {"<b>one</b>", "<i>two</i>", "<i>and three</i>"}, Markup::Html},
    };
    for (const auto& [text, expected, markup] : cases) EXPECT_EQ(Split(text, 18, markup), expected) << text;
}

}  // namespace
}  // namespace chat
