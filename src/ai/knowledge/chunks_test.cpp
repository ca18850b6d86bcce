/*
 * Checks CutIntoChunks with three kinds of input: short texts with their exact chunks, a table
 * whose column names are repeated, and a long mixed text of which only general rules are checked.
 * These rules are that chunks keep to their size, stand in the text where they say, and leave out
 * nothing but white space.
 */
#include "ai/knowledge/chunks.h"

#include <gtest/gtest.h>

#include "base/text/utf8.h"

namespace ai {
namespace {

using Texts = std::vector<std::string>;

Texts Cut(std::string_view text, const ChunkSettings& settings) {
    Texts texts;
    for (const Chunk& chunk : CutIntoChunks(text, settings)) texts.push_back(chunk.content);
    return texts;
}

TEST(Chunks, AreCutWhereTheTextHasAnEnd) {
    // Separators count towards the size although the ends of a chunk are trimmed: "one\n\ntwo\n\n"
    // fills 10 characters exactly, so "three" starts anew. With an overlap of 5, "two" is
    // repeated, but "three" isn't: five characters back lies "hree ", and a chunk doesn't begin
    // within a word if a blank follows.
    const struct {
        std::string_view text;
        ChunkSettings settings;
        Texts expected;
    } cases[] = {
        {"", {}, {}},
        {" \n ", {}, {}},
        {"one\n\ntwo\n\nthree", {"\n\n", 100, 0}, {"one\n\ntwo\n\nthree"}},
        {"one\n\ntwo\n\nthree", {"\n\n", 10, 0}, {"one\n\ntwo", "three"}},
        {"a#b#c", {"#", 2, 0}, {"a#", "b#", "c"}},
        {"a line\nanother one\nthe last", {"\n\n", 12, 0}, {"a line", "another one", "the last"}},
        {"It rains. It snows! It ends.", {"\n\n", 11, 0}, {"It rains.", "It snows!", "It ends."}},
        {"下雨了。下雪了！停了。", {"\n\n", 4, 0}, {"下雨了。", "下雪了！", "停了。"}},
        {"many small words", {"\n\n", 6, 0}, {"many", "small", "words"}},
        {"天地玄黄宇宙洪荒", {"\n\n", 3, 0}, {"天地玄", "黄宇宙", "洪荒"}},
        {"one two three four", {"\n\n", 10, 5}, {"one two", "two three", "four"}},
        {"天地玄黄宇宙", {"\n\n", 4, 2}, {"天地玄黄", "玄黄宇宙"}},
    };
    for (const auto& one : cases) EXPECT_EQ(Cut(one.text, one.settings), one.expected) << one.text;
}

TEST(Chunks, OfATableNameItsColumnsAndHoldWholeRows) {
    const TextWithTables document = FindTables(
        "Prices\n\x1CNo\tName\tNet\x1D\nB-1\tKite\t5\nB-2\tLamp\t6\n\tSpare\t7\nB-4\tVase\t8\x1E\n\nAll in euros.");
    const auto cut = [&](const ChunkSettings& settings) {
        Texts texts;
        for (const Chunk& chunk : CutIntoChunks(document.text, settings, document.tables))
            texts.push_back(chunk.content);
        return texts;
    };
    EXPECT_EQ(cut({"\n\n", 500, 50}), Texts{document.text});
    // The names take 12 characters with their line break. The second chunk has 12 + 11 + 9 = 32 of
    // 36, and the next row of 11 no longer fits.
    EXPECT_EQ(cut({"\n\n", 36, 0}),
              (Texts{"Prices\nNo\tName\tNet\nB-1\tKite\t5", "No\tName\tNet\nB-2\tLamp\t6\n\tSpare\t7",
                     "No\tName\tNet\nB-4\tVase\t8", "All in euros."}));
    // What is repeated are whole rows, too.
    const Texts overlapping = cut({"\n\n", 42, 12});
    EXPECT_EQ(overlapping[0], "Prices\nNo\tName\tNet\nB-1\tKite\t5\nB-2\tLamp\t6");
    // The row of B-2 has 11 characters with its line break, so an overlap of 12 reaches just far
    // enough to repeat it whole.
    EXPECT_EQ(overlapping[1], "No\tName\tNet\nB-2\tLamp\t6\n\tSpare\t7");
    // Names that are too long leave room for the rows.
    for (const std::int64_t size : {1, 2, 5, 9, 20})
        for (const std::string& text : cut({"", size, size / 3})) EXPECT_LE(std::ssize(text), size);
}

TEST(Chunks, CoverTheTextWithinTheirSize) {
    std::string text;
    for (int at = 0; at < 3000; ++at)
        text += at % 97 == 0 ? "。\n\n" : at % 13 == 0 ? "\n" : at % 5 == 0 ? " é" : "ab字";
    const auto from = [&](std::int64_t character) {
        return std::string_view(text).substr(base::FirstCharacters(text, static_cast<std::size_t>(character)).size());
    };
    // An overlap of 500 is cut down to half the size, here 100. The empty separator is ignored, so
    // cutting starts with lines.
    for (const ChunkSettings& settings :
         {ChunkSettings{"\n\n", 50, 10}, ChunkSettings{"", 7, 3}, ChunkSettings{"字", 200, 500}}) {
        std::int64_t covered = 0;
        for (const Chunk& chunk : CutIntoChunks(text, settings)) {
            EXPECT_LE(chunk.end - chunk.start, settings.size);
            EXPECT_TRUE(from(chunk.start).starts_with(chunk.content));
            // Only white space is left out.
            for (; covered < chunk.start; ++covered)
                EXPECT_NE(std::string_view(" \n").find(from(covered)[0]), std::string_view::npos);
            // Chunks overlap, so the next one may start before this point; the loop above then has
            // nothing to check.
            covered = std::max(covered, chunk.end);
        }
        // Holds because the text ends in "字": white space at its end would be in no chunk.
        EXPECT_EQ(from(covered), "");
    }
}

}  // namespace
}  // namespace ai
