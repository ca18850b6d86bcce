/*
 * Checks which page key and values come out for a provider's status and body. Each case builds the
 * error with ai::Refused and compares the whole JSON text, so a changed key, value or order of
 * fields fails the test.
 */
#include "agents/transcripts/failure_text.h"

#include <gtest/gtest.h>

#include "ai/models/refused.h"

namespace agents {
namespace {

std::string TextFor(int status, const std::string& body) {
    return json::Text(FailureText(ai::Refused("http://provider", status, body, "secret", "m1")));
}

TEST(FailureText, TellsWhatThePersonCanDo) {
    EXPECT_EQ(TextFor(401, "{}"), R"({"key":"agent.wrong_key","values":{}})");
    EXPECT_EQ(TextFor(429, "{}"), R"({"key":"agent.rate_limit","values":{}})");
    EXPECT_EQ(TextFor(529, "overloaded"), R"({"key":"agent.model_down","values":{}})");
    EXPECT_EQ(TextFor(404, R"({"error":"model not found"})"), R"({"key":"mend.model_name","values":{"name":"m1"}})");
    // Three wordings of the same refusal, the last one inside an array, must all be recognized as
    // a full window.
    for (const char* const body : {R"({"error":{"message":"This model's maximum context length is 8192 tokens."}})",
                                   R"({"error":{"message":"prompt is too long: 200001 tokens > 200000 maximum"}})",
                                   R"([{"error":{"message":"The input token count exceeds the maximum"}}])"})
        EXPECT_EQ(TextFor(400, body), R"({"key":"agent.window_full","values":{}})");
}

TEST(FailureText, ElseHoldsTheProvidersOwnWords) {
    // The words may stand in a nested message, directly under "error", or as plain text that is no
    // JSON. The result is the same for each.
    for (const char* const body :
         {R"({"error":{"message":"No pictures.","code":7}})", R"({"error":"No pictures."})", "No pictures."})
        EXPECT_EQ(TextFor(400, body), R"({"key":"agent.model_said","values":{"words":"No pictures."}})");
}

}  // namespace
}  // namespace agents
