/*
 * Checks the limits of packing and decoding from both sides, and the shortening of prompts. The
 * same call is packed several times, so each step also shows that earlier values are overwritten.
 */
#include "agents/tracing/payload.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace agents {
namespace {

TEST(PayloadTest, LongTextsAreCompressedTogether) {
    AgentTraceLLMCall call;
    PackPayloads(std::string(16'384, 'a'), "b", call);
    EXPECT_EQ(std::tuple(call.encoding, call.responseJson), std::tuple("plain", "b"));
    // One byte above 16 KiB in the request is enough to compress the one-byte response, too.
    PackPayloads(std::string(16'385, 'a'), "b", call);
    EXPECT_EQ(std::tuple(call.encoding, call.truncated, call.requestBytes), std::tuple("gzip", false, 16'385));
    EXPECT_EQ(DecodeTracePayload(call.requestJson, call.encoding), std::string(16'385, 'a'));
    EXPECT_EQ(DecodeTracePayload(call.responseJson, call.encoding), "b");
    PackPayloads(std::string((16 << 20) + 1, 'a'), "", call);
    EXPECT_TRUE(call.truncated);
    EXPECT_EQ(DecodeTracePayload(call.requestJson, call.encoding).size(), 16u << 20);
    EXPECT_EQ(DecodeTracePayload("no Base64!", "gzip"), "no Base64!");
    // Unlike the text above, this one passes as Base64 of gzip, so the damage is reported and not
    // returned as plain text.
    EXPECT_THROW(DecodeTracePayload("H4sIAAAA", "gzip"), base::Error);
}

TEST(PayloadTest, PromptsBecomeOneShortLine) {
    const std::string long_line(201, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {" \n\n  Sort \t my  letters.\nAll of them.", "Sort my letters."},
        {"See data:image/png;base64,AAAA here", "See [image] here"},
        {long_line, long_line.substr(1) + "…"},
        {" \n ", ""},
    };
    for (const auto& [text, prompt] : cases) EXPECT_EQ(ShortTracePrompt(text), prompt);
}

}  // namespace
}  // namespace agents
