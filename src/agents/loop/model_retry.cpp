/*
 * Repeats a model call until it gives an answer or no further attempt is allowed. An answer
 * returns at once, while an empty completion and a ModelError meet at the wait that closes the
 * loop. The usage that attempts report is summed up on the way and leaves with the answer or with
 * the error.
 */
#include "agents/loop/model_retry.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/loop/stream_sanitizer.h"
#include "ai/models/model_error.h"
#include "base/backoff.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/sleep.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr int kMaxTries = 3;
constexpr std::chrono::seconds kMaxWait{60};

// Reasoning alone is no answer, in whatever form the model gives it.
bool IsEmpty(const ai::Completion& completion) {
    return completion.toolCalls.empty() && base::Trim(VisibleText(completion.text)).empty();
}

// Adds what an attempt has cost.
void Add(std::optional<ai::StreamUsage>& total, const std::optional<ai::StreamUsage>& usage) {
    // The total stays empty as long as no attempt has reported its usage.
    if (!usage) return;
    if (!total) total.emplace();
    total->promptTokens += usage->promptTokens;
    total->completionTokens += usage->completionTokens;
    total->totalTokens += usage->totalTokens;
    total->cachedTokens += usage->cachedTokens;
    // Unlike the counts, this can't be summed up: the latest attempt wins.
    total->finishReason = usage->finishReason;
}

}  // namespace

ai::Completion CallLLMWithRetry(const std::function<ai::Completion()>& attempt,
                                const std::function<bool()>& has_streamed, const std::stop_token& stop,
                                std::chrono::milliseconds pause,
                                const std::function<void(std::chrono::seconds)>& on_wait,
                                std::chrono::milliseconds patience) {
    const auto patient_until = std::chrono::steady_clock::now() + patience;
    const auto is_last = [&](int tries) {
        return tries >= kMaxTries || stop.stop_requested() || (has_streamed && has_streamed());
    };
    std::optional<ai::StreamUsage> usage;  // of all attempts
    base::Backoff backoff(pause, kMaxWait);
    for (int tries = 1;; ++tries) {
        std::string reason;
        std::chrono::seconds wanted{0};
        try {
            ai::Completion completion = attempt();
            Add(usage, completion.usage);
            // Once something was streamed, even an empty completion is returned, since a repeat
            // would show its readers a second answer.
            if (!IsEmpty(completion) || (has_streamed && has_streamed())) {
                completion.usage = usage;
                return completion;
            }
            // Thrown inside the try, this lands in the handler below, which puts the summed usage
            // into it.
            if (is_last(tries))
                throw ai::ModelError(ai::ModelError::Kind::Silent,
                                     fmt::format("模型连续 {} 次返回空响应，请稍后重试或更换模型", tries),
                                     base::OnPages("agent.empty_answers"));
            reason = "empty completion, finish_reason=" + completion.stopReason;
        } catch (ai::ModelError& error) {
            Add(usage, error.usage);
            error.usage = usage;
            const auto left = patient_until - std::chrono::steady_clock::now();
            // While patience lasts, 1 replaces the count, so the limit of three can't apply, but a
            // stop or streamed text still ends the loop. A wanted wait may take a minute or the
            // patience left, whichever is longer: with five minutes left, two are accepted.
            if (!error.MayPass() || is_last(left.count() > 0 ? 1 : tries) ||
                error.retryAfter > std::max<std::chrono::nanoseconds>(kMaxWait, left))
                throw;
            reason = error.what();
            wanted = error.retryAfter;
        }
        const auto wait = std::max<base::Backoff::Pause>(backoff.Next(), wanted);
        // With patience the count may pass the limit; the log then has 5/5, not 5/3.
        base::log::Warning("[agent] llm call failed (attempt {}/{}), retry in {}ms: {}", tries,
                           std::max(tries, kMaxTries), wait / std::chrono::milliseconds(1), reason);
        if (wanted.count() > 0 && on_wait) on_wait(wanted);
        base::Sleep(wait, stop);
    }
}

}  // namespace agents
