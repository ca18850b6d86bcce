/*
 * Runs CallLLMWithRetry against attempts that are lambdas, so no model is needed. The cases cover
 * which failures are repeated, how patience and a provider's wanted wait change that, what usage
 * is counted, and what happens to answers without words. Pauses start at one millisecond to keep
 * the tests short.
 */
#include "agents/loop/model_retry.h"

#include <gtest/gtest.h>

#include "ai/models/model_error.h"

namespace agents {
namespace {

using Kind = ai::ModelError::Kind;

// Fails with these, and then answers. Returns how often it was asked, negative when the last failure came through.
int Tries(const std::vector<ai::ModelError>& failures, bool has_streamed = false,
          std::chrono::milliseconds patience = {}) {
    int tries = 0;
    const auto attempt = [&]() -> ai::Completion {
        // The index is raised before the throw, so a failed call counts as well. Once the list is
        // used up, the next call answers.
        if (static_cast<std::size_t>(tries) < failures.size()) throw failures[static_cast<std::size_t>(tries++)];
        ++tries;
        return {.text = "answer", .toolCalls = {}, .stopReason = "stop"};
    };
    try {
        CallLLMWithRetry(
            attempt, [&] { return has_streamed; }, {}, std::chrono::milliseconds(1), {}, patience);
        return tries;
    } catch (const ai::ModelError&) {
        return -tries;
    }
}

TEST(ModelRetry, RepeatsOnlyWhatMayPass) {
    const ai::ModelError broken(Kind::Connection, "unexpected EOF", {});
    EXPECT_EQ(Tries({}), 1);
    EXPECT_EQ(Tries({broken, broken}), 3);
    // The third failure reaches the limit, so the answer that would come fourth is never asked
    // for.
    EXPECT_EQ(Tries({broken, broken, broken}), -3);
    EXPECT_EQ(Tries({broken}, true), -1);
    EXPECT_EQ(Tries({{Kind::Refused, "", {}, 429}, {Kind::Refused, "", {}, 503}}), 3);
    // The status 400 outweighs a text that sounds like a passing failure. Without a status, as in
    // the next case, the text "Overloaded" is enough for a repeat.
    EXPECT_EQ(Tries({{Kind::Refused, "timeout", {}, 400}}), -1);
    EXPECT_EQ(Tries({{Kind::Refused, "Overloaded", {}}}), 2);
    EXPECT_EQ(Tries({{Kind::Canceled, "timeout", {}}}), -1);
}

TEST(ModelRetry, WhoeverIsPatientAsksMoreOften) {
    const ai::ModelError busy(Kind::Refused, "", {}, 503);
    // Five failures and the answer make six calls, twice what is allowed without patience.
    EXPECT_EQ(Tries({busy, busy, busy, busy, busy}, false, std::chrono::minutes(1)), 6);
    // The exact count depends on timing, so only a lower bound is checked: below -3 means at least
    // four calls. The pauses before the fourth add up to about 1 + 2 + 4 = 7 ms, well within the
    // 20.
    EXPECT_LT(Tries(std::vector(100, busy), false, std::chrono::milliseconds(20)), -3);
    EXPECT_EQ(Tries({{Kind::Refused, "", {}, 401}}, false, std::chrono::minutes(1)), -1);
}

TEST(ModelRetry, AProviderIsLeftAloneForAsLongAsItWants) {
    ai::ModelError busy(Kind::Refused, "", {}, 429);
    busy.retryAfter = std::chrono::seconds(1);
    std::vector<std::int64_t> waits;
    int tries = 0;
    const auto began = std::chrono::steady_clock::now();
    const auto attempt = [&]() -> ai::Completion {
        if (tries++ == 0) throw busy;
        return {.text = "answer", .toolCalls = {}, .stopReason = "stop"};
    };
    CallLLMWithRetry(attempt, {}, {}, std::chrono::milliseconds(1), [&](auto wait) { waits.push_back(wait.count()); });
    // The pause of one millisecond alone would end far sooner, so a whole second shows that the
    // provider's wish was kept.
    EXPECT_GE(std::chrono::steady_clock::now() - began, std::chrono::seconds(1));
    EXPECT_EQ(waits, std::vector<std::int64_t>{1});

    // An hour exceeds the limit of one minute, and without patience nothing extends it, so the
    // first failure comes through.
    busy.retryAfter = std::chrono::hours(1);
    EXPECT_EQ(Tries({busy}), -1) << "nobody waits for that long";
}

TEST(ModelRetry, WhatFailedAttemptsHaveCostIsCounted) {
    const ai::StreamUsage usage{.promptTokens = 100, .completionTokens = 7};
    ai::ModelError broken(Kind::Connection, "unexpected EOF", {});
    broken.usage = usage;
    // One failure ends in an answer after two calls, with 200 and 14 tokens; three end in an
    // error, with 300 and 21. Both ways out must carry the sum.
    for (const int failures : {1, 3}) {
        int tries = 0;
        std::optional<ai::StreamUsage> counted;
        try {
            counted = CallLLMWithRetry(
                          [&]() -> ai::Completion {
                              // This throws a copy, so the sum that is written into the caught
                              // error doesn't leak into the next failure.
                              if (tries++ < failures) throw broken;
                              return {.text = "answer", .toolCalls = {}, .usage = usage, .stopReason = "stop"};
                          },
                          {}, {}, std::chrono::milliseconds(1))
                          .usage;
        } catch (const ai::ModelError& error) {
            counted = error.usage;
        }
        EXPECT_EQ(counted.value().promptTokens, 100 * tries);
        EXPECT_EQ(counted.value().completionTokens, 7 * tries);
    }
}

TEST(ModelRetry, AnAnswerWithoutWordsIsAskedForAgain) {
    // The first text is empty once trimmed, the second once its reasoning is removed.
    for (const std::string text : {" ", "<think>They want a greeting.</think>\n"}) {
        int tries = 0;
        const auto attempt = [&] {
            ++tries;
            return ai::Completion{.text = text, .toolCalls = {}, .stopReason = "stop"};
        };
        EXPECT_ANY_THROW(CallLLMWithRetry(attempt, {}, {}, std::chrono::milliseconds(1)));
        EXPECT_EQ(tries, 3) << text;
    }
}

}  // namespace
}  // namespace agents
