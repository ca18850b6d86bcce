#pragma once

#include <vector>

#include "ai/history/chat_history.h"
#include "ai/models/completions.h"

namespace ai {

class Completions;

// Keeps a long conversation within what its model can read: when `active`, what would be sent of it, grows too large,
// a summary by the same model takes the place of all but the newest rows. `model` says which one, and how it is called.
// True when there is a new summary. A failure is only logged: the conversation stays as it is.
bool CompressMemory(ChatHistory& history, Completions& completions, const Conversation& conversation,
                    const std::vector<LLMChatHistory>& active, Request model);

}  // namespace ai
