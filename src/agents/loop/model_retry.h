#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "ai/models/completions.h"

namespace agents {

// Asks a model up to three times, with a pause that doubles, while it fails for a passing reason or gives nothing. Once
// `has_streamed` says that people have seen some of an answer, that call isn't repeated. Throws what the last attempt
// threw, or an Error when all answers were empty.
ai::Completion CallLLMWithRetry(const std::function<ai::Completion()>& attempt,
                                const std::function<bool()>& has_streamed, const std::stop_token& stop,
                                std::chrono::milliseconds pause = std::chrono::milliseconds(500));

}  // namespace agents
