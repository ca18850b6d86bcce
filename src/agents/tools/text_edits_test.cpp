/*
 * Checks the edits through a table of contents, edits and expected texts, and the handling of line
 * endings on its own. Edit turns a thrown Error into bracketed text, so refusals stand in the same
 * table as results. The wording of the refusals is thereby fixed as well, and changing a message
 * means changing the table.
 */
#include "agents/tools/text_edits.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace agents {
namespace {

// The changed text, or the refusal in brackets.
std::string Edit(std::string_view content, std::vector<TextEdit> edits) {
    try {
        // The path "f" is the name that appears in the expected refusals.
        return ApplyEdits(content, std::move(edits), "f");
    } catch (const base::Error& error) {
        return std::string("[") + error.what() + "]";
    }
}

// The mixed cases show how far an inexact edit reaches. In "x – y z" both edits fall in one line
// and are made together, while the curly quotes of the next line stay. "f(１)" holds a full-width
// digit, which Plain doesn't cover, so that case rests on base::ComposedPlainly.
TEST(Edits, ReplaceWhatIsThereOnce) {
    // In the overlap case the edits are given as "bc", then "ab". Sorting by place puts "ab" at 0
    // first, so the message names edits[1] before edits[0]. The case "}\n}\n}\n" counts two
    // occurrences because matches that share a line both count.
    const struct {
        std::string_view content;
        std::vector<TextEdit> edits;
        std::string_view expected;
    } cases[] = {
        {"one two three", {{"two", "2"}}, "one 2 three"},
        {"one two three", {{"three", "3"}, {"one", "1"}}, "1 two 3"},
        {"a\nb\n", {{"a\r\nb", "c\r\nd"}}, "c\nd\n"},
        {"one  \n“two”\n“three”  \n", {{"\"two\"", "2"}}, "one  \n2\n“three”  \n"},
        {"x – y z\n“w”", {{"x - y", "1"}, {"z", "2"}}, "1 2\n“w”"},
        {"‘a’\n‘b’\n  ", {{"'a'", "1"}}, "1\n‘b’\n  "},
        {"f(１)\n", {{"f(1)", "g()"}}, "g()\n"},
        {"\xFF\n“a”\n", {{"\"a\"", "b"}}, "\xFF\nb\n"},
        {"word\nwords",
         {{"“word”", "x"}},
         "[could not find the exact text in f. The old text must match exactly "
         "including all whitespace and newlines]"},
        {"word \nwords", {{"word  ", "x"}}, "x\nwords"},
        // A text that ends in a blank is no other than its line: it may stand before more, and it may stand twice.
        {"let x = 1\n", {{"let x = ", "let y = "}}, "let y = 1\n"},
        {"let x = 1\nlet x = 2\n",
         {{"let x = ", "let y = "}},
         "[found 2 occurrences of the text in f. The text must be unique. Please provide more "
         "context to make it unique]"},
        {"x\t1\nx\t2\n",
         {{"x\t", "y"}},
         "[found 2 occurrences of the text in f. The text must be unique. Please provide more "
         "context to make it unique]"},
        {"let x = 1\n“two”\n", {{"let x = ", "let y = "}, {"\"two\"", "2"}}, "let y = 1\n2\n"},
        {"a b",
         {{"   ", "x"}},
         "[could not find the exact text in f. The old text must match exactly including all "
         "whitespace and newlines]"},
        {"a  b  c",
         {{"  ", "x"}},
         "[found 2 occurrences of the text in f. The text must be unique. Please provide more "
         "context to make it unique]"},
        // What stands there to the letter is meant, also beside an edit that doesn't.
        {"'a'\n‘a’", {{"'a'", "x"}}, "x\n‘a’"},
        {"go \ngo\n", {{"go\n", "1\n"}}, "go \n1\n"},
        {"go \ngo\n“w”", {{"go\n", "1\n"}, {"\"w\"", "3"}}, "go \n1\n3"},
        {"f( \nf(\t\n“w”", {{"f( ", "g("}, {"\"w\"", "3"}}, "g(\nf(\t\n3"},
        {"‘a’\n‘a’",
         {{"'a'", "x"}},
         "[found 2 occurrences of the text in f. The text must be unique. Please provide "
         "more context to make it unique]"},
        {"}\n}\n}\n",
         {{"}\n}\n", "x"}},
         "[found 2 occurrences of the text in f. The text must be unique. Please provide "
         "more context to make it unique]"},
        {"abc",
         {{"bc", "x"}, {"ab", "y"}},
         "[edits[1] and edits[0] overlap in f. Merge them into one edit or target "
         "disjoint regions.]"},
        {"abc", {{"b", "b"}}, "[no changes made to f. The replacement produced identical content]"},
        {"abc", {{"", "b"}, {"a", "x"}}, "[edits[0].oldText must not be empty in f]"},
        {"",
         {{"a", "b"}},
         "[could not find the exact text in f. The old text must match exactly including all "
         "whitespace and newlines]"},
    };
    // Prints the content on failure, since the cases have no names.
    for (const auto& one : cases) EXPECT_EQ(Edit(one.content, one.edits), one.expected) << one.content;
}

TEST(Edits, KnowTheLineEndingOfAFile) {
    // Only the first break counts: the mixed endings here and in the next check give opposite
    // answers.
    EXPECT_EQ(DetectLineEnding("a\r\nb\n"), "\r\n");
    EXPECT_EQ(DetectLineEnding("a\nb\r\n"), "\n");
    // Without any break the answer falls back to "\n".
    EXPECT_EQ(DetectLineEnding("a"), "\n");
    // A lone "\r" becomes a break too, and the pair becomes one break rather than two.
    EXPECT_EQ(NormalizeToLF("a\r\nb\rc\n"), "a\nb\nc\n");
}

}  // namespace
}  // namespace agents
