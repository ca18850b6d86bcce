#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/completions.h"
#include "ai/models/window.h"

namespace agents {

using Messages = std::vector<ai::Message>;

// One call of a model. The host adds retries, streaming and traces. It throws Error when there is no whole answer.
using LLMCaller = std::function<ai::Completion(const Messages& messages, const std::vector<ai::ToolSchema>& tools,
                                               const std::stop_token& stop)>;

// Replaces the older part of a conversation by a summary of it, so that it stays within what a model can read.

struct CompactResult {
    std::string summary;
    Messages kept;               // without the summary
    std::size_t summarized = 0;  // so many messages behind the first have become the summary
    std::int64_t tokensBefore = 0;
};

// Nothing when there is nothing worth a summary; else the conversation goes on with `WithSummary`. `room` is what it
// may take of the model's window. Both throw Error when the model gives no summary.
std::optional<CompactResult> Compact(const Messages& messages, std::int64_t room, std::int64_t keep_recent,
                                     const LLMCaller& model, const std::stop_token& stop);
// All but the first message.
std::optional<CompactResult> ForceCompact(const Messages& messages, std::int64_t room, const LLMCaller& model,
                                          const std::stop_token& stop);

Messages WithSummary(const CompactResult& compacted);
// Carries a summary in a conversation, where a later compaction finds it.
ai::Message CompactionSummaryMessage(std::string_view summary);

}  // namespace agents
