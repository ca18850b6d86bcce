#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "ai/models/completions.h"

namespace agents {

// Asks a model up to three times, with a pause that doubles, while it fails for a passing reason or gives nothing but
// reasoning. Once `has_streamed` says that people have read some of an answer, that call isn't repeated. Throws what
// the last attempt threw, or a ModelError of the kind "Silent" when no answer had a word.
ai::Completion CallLLMWithRetry(const std::function<ai::Completion()>& attempt,
                                const std::function<bool()>& has_streamed, const std::stop_token& stop,
                                std::chrono::milliseconds pause = std::chrono::milliseconds(500));

}  // namespace agents
