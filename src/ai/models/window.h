#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "ai/models/message.h"

namespace ai {

// How much a model can read at once. Whoever sends it a conversation asks here what that may take. In tokens, by an
// estimate that needs no tokenizer.
struct Window {
    std::int64_t size = 128'000;
    std::int64_t reserve = 0;  // for the answer, and for what the estimate misses; 0: a fifth of the window

    // What is left for a conversation, beside the descriptions of these tools: they go with every request.
    std::int64_t Room(const std::vector<ToolSchema>& tools = {}) const;
};

inline constexpr std::size_t kBytesPerToken = 3;
std::int64_t TokensOf(std::string_view text);
std::int64_t TokensOf(const Message& message);
std::int64_t TokensOf(const std::vector<Message>& messages);
std::int64_t TokensOf(const std::vector<ToolSchema>& tools);

// Leaves out the oldest exchanges before the newest question until the conversation has at most `max` tokens. The
// system prompt and summaries stay.
void LeaveOutEarlier(std::vector<Message>& messages, std::int64_t max);
// The same, and if that isn't enough, the oldest steps that answer the question: each a reply with the results of its
// calls. The newest one stays.
void LeaveOutOldest(std::vector<Message>& messages, std::int64_t max);

}  // namespace ai
