#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "agents/loop/profile.h"
#include "ai/models/completions.h"

namespace agents {

using Messages = std::vector<ai::Message>;

// One call of a model. The host adds retries, streaming and traces. It throws Error when there is no whole answer.
using LLMCaller = std::function<ai::Completion(const Messages& messages, const std::vector<ai::ToolSchema>& tools,
                                               const std::stop_token& stop)>;

// Replaces the older part of a conversation by a summary of it, so that it stays within what a model can read.

// An estimate that needs no tokenizer. Models scale a picture down, so that its bytes say nothing.
inline constexpr std::size_t kBytesPerToken = 3;
inline constexpr std::size_t kPictureTokens = 1500;
std::int64_t TokensOf(const ai::Message& message);
std::int64_t TokensOf(const Messages& messages);
std::int64_t TokensOf(const std::vector<ai::ToolSchema>& tools);

struct CompactResult {
    std::string summary;
    Messages kept;               // without the summary
    std::size_t summarized = 0;  // so many messages behind the first have become the summary
    std::int64_t tokensBefore = 0;
};

// Nothing when there is nothing worth a summary; else the conversation goes on with `WithSummary`. Both throw Error
// when the model gives none.
std::optional<CompactResult> Compact(const Messages& messages, const CompactionSettings& settings,
                                     const LLMCaller& model, const std::stop_token& stop);
// All but the first message.
std::optional<CompactResult> ForceCompact(const Messages& messages, const CompactionSettings& settings,
                                          const LLMCaller& model, const std::stop_token& stop);

Messages WithSummary(const CompactResult& compacted);
// Carries a summary in a conversation, where a later compaction finds it.
ai::Message CompactionSummaryMessage(std::string_view summary);

}  // namespace agents
