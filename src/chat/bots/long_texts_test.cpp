/*
 * Checks Split in both markups: first exact pieces at a limit of 18 bytes, then the limit of ten
 * pieces with texts far too long for it.
 */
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
        {"<i>a</i> and more <b>bold</b>", {"<i>a</i> and more ", "<b>bold</b>"}, Markup::Html},
        {"Nine is less: 9 &lt; 10", {"Nine is less: 9 ", "&lt; 10"}, Markup::Html},
        {"Ann & her two brothers", {"Ann & her two brot", "hers"}, Markup::Html},
        {"<one bracket that stays open", {"<one bracket that ", "stays open"}, Markup::Html},
    };
    for (const auto& [text, expected, markup] : cases) EXPECT_EQ(Split(text, 18, markup), expected) << text;
}

TEST(LongTextsTest, AnEndlessTextBecomesTenPieces) {
    // Ten pieces hold 10 * 4096 = 40,960 bytes at most, so two million are certain to be cut.
    // Brackets that never close are the hard case for the search for tags.
    const std::string open(2'000'000, '<');
    for (const std::string& text : {open, "```\n" + open, "<b>" + open}) {
        for (const Markup markup : {Markup::Markdown, Markup::Html}) {
            const std::vector<std::string> pieces = Split(text, kMaxText, markup);
            ASSERT_EQ(pieces.size(), 10U);
            for (const std::string& piece : pieces) EXPECT_LE(piece.size(), kMaxText);
            EXPECT_TRUE(pieces.back().ends_with(kCut));
        }
    }
    // Exactly 40,960 bytes still fit: after nine cuts 4096 are left, which isn't more than the
    // limit, so the loop ends and the tenth piece gets no mark.
    EXPECT_EQ(Split(std::string(10 * kMaxText, 'a')).back(), std::string(kMaxText, 'a'));
}

}  // namespace
}  // namespace chat
