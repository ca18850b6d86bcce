/*
 * Checks what `ToTelegramMarkdown` makes of marks that are paired, stray or inside code, and that
 * its time doesn't explode on long lines.
 */
#include "chat/platforms/telegram_markdown.h"

#include <gtest/gtest.h>

#include <ctime>

namespace chat {
namespace {

TEST(TelegramMarkdown, ReadsAsItWasMeant) {
    // Pairs of input and expected output. A fence without its end isn't code, so its three
    // backticks are escaped one by one.
    constexpr std::string_view kCases[][2] = {
        {"plain, 1 + 1 = 2", "plain, 1 + 1 = 2"},
        {"**bold** and __bold__, *so* and _so_", "*bold* and *bold*, *so* and _so_"},
        {"my_sales_report.csv", R"(my\_sales\_report.csv)"},
        {"_my_file_ is _new_", R"(\_my\_file\_ is _new_)"},
        {"* one\n* two", "\\* one\n\\* two"},
        {"2 * 3 * 4, 2**3", R"(2 \* 3 \* 4, 2\*\*3)"},
        {"**not\nclosed**", "\\*\\*not\nclosed\\*\\*"},
        {"a[0] [ ] [here](https://a.b/c_d)", R"(a\[0] \[ ] [here](https://a.b/c_d))"},
        {"`a_b` and ```\nc_d * [e]\n```", "`a_b` and ```\nc_d * [e]\n```"},
        {"```\ncut o_f", "\\`\\`\\`\ncut o\\_f"},
        {R"(a\_b \ c\)", R"(a\_b \ c\)"},
        {"**", R"(\*\*)"},
        {"_", R"(\_)"},
        {"", ""},
    };
    for (const auto& [markdown, expected] : kCases) EXPECT_EQ(ToTelegramMarkdown(markdown), expected);
}

// If each of 100,000 open marks were compared with all that follow, that would take about 5
// billion steps.
TEST(TelegramMarkdown, MarksWithoutAnEndTakeNoLonger) {
    const std::clock_t begin = std::clock();
    for (const std::string_view mark : {"*a ", "_a ", "**a ", "[a ", "[a](b "}) {
        std::string line;
        for (int times = 0; times < 100'000; ++times) line += mark;
        EXPECT_FALSE(ToTelegramMarkdown(line).empty());
    }
    // Processor time, not time on the wall: one second for all five lines together.
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace chat
