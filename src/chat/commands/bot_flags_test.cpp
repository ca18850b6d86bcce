/*
 * Reads whole messages to one fixed command and compares the values, or the failure, with what is
 * expected. The first test looks at where a quoted value ends, the second at the time that
 * unclosed quotes cost, the third at defaults, kinds of dashes, stray words and error messages. In
 * the third NeedsHelp is asked before GetParsedFlagFromCmdInput.
 */
#include "chat/commands/bot_flags.h"

#include <gtest/gtest.h>

#include <ctime>

#include "base/error.h"

namespace chat {
namespace {

// Defaults are written as text and read by type: for "/tea" alone, "1" comes out as the number 1
// and "false" as a boolean.
const ChatBot kTea{.keyword = "/tea",
                   .parameters = R"([{"type": "String", "short": "s", "description": "", "default_value": "green"},
                      {"type": "Integer", "short": "n", "description": "", "default_value": "1"},
                      {"type": "Boolean", "short": "v", "description": "", "default_value": "false"}])"};

TEST(BotFlags, QuotedWordsAreOneValue) {
    constexpr struct {
        std::string_view text;
        std::string_view value;
        int number;
    } kCases[] = {
        {R"(/tea -s "two words" -n 2)", "two words", 2},
        {"/tea --s=“two words” -n=2", "two words", 2},
        {"/tea -s „zwei Wörter“ -n 2", "zwei Wörter", 2},
        {R"(/tea -s "" -n 2)", "", 2},
        // A single quote is a letter like others.
        {R"(/tea -s 5" -n 2)", R"(5")", 2},
        {"/tea -s don't -n 2", "don't", 2},
        {"/tea -s 'tis -n 2", "'tis", 2},
    };
    // Every case gives -n as 2 while its default is 1, so a quote that swallows the rest of the
    // text shows up in the number too.
    for (const auto& [text, value, number] : kCases) {
        const json::Object values = GetParsedFlagFromCmdInput(text, kTea);
        EXPECT_EQ(values.at("s").as_string(), value) << text;
        EXPECT_EQ(values.at("n").as_int64(), number) << text;
    }
}

TEST(BotFlags, ThousandsOfOpenQuotesAreSoonRead) {
    // With a quote of one byte the text holds about 50,000 open ones. A search to the end for each
    // would take quadratic time.
    for (const std::string quote : {"\"", "„", "'"}) {
        std::string text = "/tea -s x";
        while (text.size() < 150'000) text += " " + quote + "a";
        const std::clock_t begin = std::clock();
        // Quotes that nothing closes stay letters, so the value of -s is all that follows it.
        EXPECT_EQ("/tea -s " + std::string(GetParsedFlagFromCmdInput(text, kTea).at("s").as_string()), text);
        EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC) << quote;
    }
}

TEST(BotFlags, PeopleWriteThemInTheirOwnWay) {
    constexpr struct {
        std::string_view text;
        std::string_view values;  // or "help", or the failure
    } kCases[] = {
        {"/tea", R"({"s":"green","n":1,"v":false})"},
        {"/tea -v true -n 2", R"({"s":"green","n":2,"v":true})"},
        {"/tea -v -n 2", R"({"s":"green","n":2,"v":true})"},
        {"/tea -s two words -n 2", R"({"s":"two words","n":2,"v":false})"},
        {"/tea -s=two words", R"({"s":"two words","n":1,"v":false})"},
        {"/tea —n 3 –s=“a b”", R"({"s":"a b","n":3,"v":false})"},
        {"/tea for me - or -x -n 2", R"({"s":"green","n":2,"v":false})"},
        {"/tea -n 2 -- for me", R"({"s":"green","n":2,"v":false})"},
        {"/tea -n 2 for me -x", R"({"s":"green","n":2,"v":false})"},
        {"/tea -v no -n 2", "help"},
        {"/tea -s \"a b\" c", R"({"s":"a b","n":1,"v":false})"},
        {"/tea -n 2 -h", "help"},
        {"/tea -x", "flag provided but not defined: -x"},
        {"/tea ---n 2", "bad flag syntax: ---n"},
        {"/tea -n", "flag needs an argument: -n"},
        {"/tea -n x", "invalid value \"x\" for flag -n: parse error"},
        {"/tea -v=x", "invalid boolean value \"x\" for -v: parse error"},
    };
    // Help has to come first, since a text that calls for it may also be one that can be parsed.
    // UnfitParameter is a base::Error, so its message can be compared like a result.
    const auto read = [](std::string_view text) -> std::string {
        if (NeedsHelp(text, kTea)) return "help";
        try {
            return json::Text(GetParsedFlagFromCmdInput(text, kTea));
        } catch (const base::Error& error) {
            return error.what();
        }
    };
    // The JSON is compared as text, so the order of the parameters counts as well.
    for (const auto& [text, values] : kCases) EXPECT_EQ(read(text), values) << text;
}

}  // namespace
}  // namespace chat
