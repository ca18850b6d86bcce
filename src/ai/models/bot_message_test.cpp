/*
 * Checks with messages parsed from JSON which of them count as something to look at, and what a
 * model then gets.
 */
#include "ai/models/bot_message.h"

#include <gtest/gtest.h>

namespace ai {
namespace {

// The two images give their address in the two allowed forms, as an object and as a plain text,
// and must come out alike and in order.
TEST(BotMessageTest, PartsToLookAtGoToModelsThatSee) {
    const auto read = [](std::string_view text) { return json::To<BotRespMessage>(json::Parse(text)); };
    const auto mixed = read(R"({"type": "vision", "visions": [{"type": "text", "text": "What is it?"},
        {"type": "image_url", "image_url": {"url": "http://a/1.png"}}, {"type": "image_url", "image_url": "data:x"}]})");
    EXPECT_TRUE(IsSupportVisionMessage("openai", "any", mixed));
    EXPECT_FALSE(IsSupportVisionMessage("deepseek", "deepseek-flash", mixed));
    const Message message = VisionMessage(mixed);
    EXPECT_EQ(message.content, "What is it?");
    EXPECT_EQ(message.images, (std::vector<std::string>{"http://a/1.png", "data:x"}));

    // Each of these fails for one reason: the message's type, no image among its parts, or a file
    // beside the image.
    for (const char* text : {R"({"type": "text", "visions": [{"type": "image_url", "image_url": "data:x"}]})",
                             R"({"type": "vision", "visions": [{"type": "text", "text": "hi"}]})",
                             R"({"type": "vision", "visions": [{"type": "image_url"}, {"type": "file_url"}]})"})
        EXPECT_FALSE(IsSupportVisionMessage("openai", "any", read(text))) << text;
}

}  // namespace
}  // namespace ai
