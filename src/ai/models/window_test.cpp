#include "ai/models/window.h"

#include <gtest/gtest.h>

namespace ai {
namespace {

Message Says(const char* role, std::string text) { return {.role = role, .content = std::move(text)}; }
Message Calls(const char* id) { return {.role = "assistant", .toolCalls = {{.id = id}}}; }
Message Result(const char* id, std::string text) {
    return {.role = "tool", .content = std::move(text), .toolCallId = id};
}

std::string Told(const std::vector<Message>& messages) {
    std::string told;
    for (const Message& message : messages) {
        const std::string id = message.toolCalls.empty() ? message.toolCallId : message.toolCalls.front().id;
        told += (told.empty() ? "" : " ") + message.role + (id.empty() ? message.content.substr(0, 1) : id);
    }
    return told;
}

TEST(Window, TheReserveGrowsWithIt) {
    const std::vector<ToolSchema> tools{{.name = "", .description = std::string(19'200, 'x')}};
    const struct {
        Window window;
        std::int64_t alone, withTools;
    } cases[] = {
        {{}, 102'400, 96'000},
        {{.size = 32'000}, 25'600, 19'200},
        {{.size = 32'000, .reserve = 2000}, 30'000, 23'600},
        {{.size = 8000}, 6400, 2000},
    };
    for (const auto& [window, alone, with_tools] : cases) {
        EXPECT_EQ(window.Room(), alone);
        EXPECT_EQ(window.Room(tools), with_tools);
    }
}

TEST(Window, TheOldestGoesFirstAndNeverHalfOfACall) {
    Message summary = Says("user", "S");
    summary.isSummary = true;
    const std::string text(300, 'a');
    const std::vector<Message> all = {Says("system", "p"),      summary,
                                      Says("user", "1" + text), Calls("x"),
                                      Result("x", text),        Says("assistant", "A"),
                                      Says("user", "2" + text), Says("assistant", "B"),
                                      Says("user", "3"),        Calls("y"),
                                      Result("y", text),        Calls("z"),
                                      Result("z", text)};
    const struct {
        std::int64_t max;
        const char* earlier;
        const char* oldest;
    } cases[] = {
        {10'000,
         "systemp userS user1 assistantx toolx assistantA user2 assistantB user3 assistanty tooly assistantz toolz",
         "systemp userS user1 assistantx toolx assistantA user2 assistantB user3 assistanty tooly assistantz toolz"},
        {400, "systemp userS user2 assistantB user3 assistanty tooly assistantz toolz",
         "systemp userS user2 assistantB user3 assistanty tooly assistantz toolz"},
        {150, "systemp userS user3 assistanty tooly assistantz toolz", "systemp userS user3 assistantz toolz"},
        {0, "systemp userS user3 assistanty tooly assistantz toolz", "systemp userS user3 assistantz toolz"},
    };
    for (const auto& [max, earlier, oldest] : cases) {
        std::vector<Message> messages = all;
        LeaveOutEarlier(messages, max);
        EXPECT_EQ(Told(messages), earlier) << max;
        messages = all;
        LeaveOutOldest(messages, max);
        EXPECT_EQ(Told(messages), oldest) << max;
    }
}

}  // namespace
}  // namespace ai
