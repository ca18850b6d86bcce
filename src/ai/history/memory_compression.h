#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "ai/history/chat_history.h"
#include "ai/models/completions.h"

namespace ai {

// Asks the model that makes the summaries.
using Summarizer = std::function<Completion(const std::vector<Message>& messages)>;

// Keeps a long conversation within `max` tokens: when `active`, what would be sent of it, grows larger, a summary takes
// the place of all but the newest rows. True when there is a new summary. A failure is only logged: the conversation
// stays as it is.
bool CompressMemory(ChatHistory& history, const Summarizer& summarizer, const Conversation& conversation,
                    const std::vector<LLMChatHistory>& active, std::int64_t max);

}  // namespace ai
