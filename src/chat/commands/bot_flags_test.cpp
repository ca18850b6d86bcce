#include "chat/commands/bot_flags.h"

#include <gtest/gtest.h>

namespace chat {
namespace {

TEST(BotFlags, QuotedWordsAreOneValue) {
    const ChatBot command{
        .keyword = "/tea",
        .parameters = R"([{"type": "String", "short": "s", "description": "", "default_value": "green"},
                          {"type": "Integer", "short": "n", "description": "", "default_value": "1"}])"};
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
    for (const auto& [text, value, number] : kCases) {
        const json::Object values = GetParsedFlagFromCmdInput(text, command);
        EXPECT_EQ(values.at("s").as_string(), value) << text;
        EXPECT_EQ(values.at("n").as_int64(), number) << text;
    }
}

}  // namespace
}  // namespace chat
