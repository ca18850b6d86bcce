#pragma once

#include <string>
#include <string_view>

#include "agents/tracing/agent_trace.h"

namespace agents {

// More of a request or a response isn't kept.
inline constexpr std::size_t kMaxPayload = 16 << 20;

// Stands for a picture, which the conversation has already.
inline constexpr std::string_view kTracedImage = "[image]";

// Puts both texts into the call, compressed when they are long, and cut when they are very long.
void PackPayloads(std::string_view request, std::string_view response, AgentTraceLLMCall& call);

// The inverse for one of them. A text in another encoding is returned as it is. Throws Error for a damaged one.
std::string DecodeTracePayload(const std::string& payload, std::string_view encoding);

// One line of what a person has asked, for lists.
std::string ShortTracePrompt(std::string_view text);

}  // namespace agents
