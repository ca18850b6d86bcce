/*
 * Checks ToPlainText with pairs of Markdown and expected text, and then its running time on long
 * lines whose marks never close.
 */
#include "chat/platforms/plain_text.h"

#include <gtest/gtest.h>

#include <ctime>

namespace chat {
namespace {

TEST(PlainText, KeepsTheWordsWithoutTheirMarks) {
    constexpr std::string_view kCases[][2] = {
        {"Your code is **4711**.", "Your code is 4711."},
        {"**all *of* it**, __so__ and ~~not~~", "all of it, so and ~~not~~"},
        {"请在**三天内**付款", "请在三天内付款"},
        {"2 * 3 * 4, 2*3*4, my_sales_report.csv", "2 * 3 * 4, 2*3*4, my_sales_report.csv"},
        {"# Menu\n\n* tea\n  * green\n1. soup", "Menu\n\n- tea\n  - green\n1. soup"},
        {"see [the menu](https://a.b/c_d), ![](https://a.b/p.png)", "see the menu https://a.b/c_d , https://a.b/p.png"},
        {"[https://a.b/](https://a.b/)", "https://a.b/"},
        {"run `ls *_*`:\n```sh\nls **/*.md\n# all\n```\ndone", "run ls *_*:\nls **/*.md\n# all\ndone"},
        {"| a | b |\n|---|:-:|\n| 1 | **2** |", "a | b\n1 | 2"},
        {"> quoted\n\n---\nend", "quoted\n\nend"},
        {R"(5 \* 3 #1 -> a[0] **)", "5 * 3 #1 -> a[0] **"},
        {"", ""},
    };
    for (const auto& [markdown, expected] : kCases) EXPECT_EQ(ToPlainText(markdown), expected);
}

TEST(PlainText, MarksWithoutAnEndTakeNoLonger) {
    const std::clock_t begin = std::clock();
    // Each line repeats its mark 100,000 times. For "*a " that is 300,000 characters, and
    // searching anew from each mark to the end would take some 15 billion steps.
    for (const std::string_view mark : {"*a ", "_a ", "**a ", "[a ", "[a](b "}) {
        std::string line;
        for (int times = 0; times < 100'000; ++times) line += mark;
        EXPECT_FALSE(ToPlainText(line).empty());
    }
    // std::clock counts processor time, so waiting for other processes isn't charged to the one
    // second that all five lines share.
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace chat
