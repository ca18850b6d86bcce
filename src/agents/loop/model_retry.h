#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "ai/models/completions.h"

namespace agents {

inline constexpr std::chrono::milliseconds kRetryPause{500};
// For a run that nobody watches, and that won't begin again soon.
inline constexpr std::chrono::minutes kTaskPatience{10};

// Asks a model up to three times, with a pause that doubles, while it fails for a passing reason or gives nothing but
// reasoning. For `patience`, failures don't count. A provider that wants to be left alone for up to a minute is, and
// `on_wait` hears for how long. Once `has_streamed` says that people have read some of an answer, that call isn't
// repeated. Throws what the last attempt threw, or a ModelError of the kind "Silent" when no answer had a word.
ai::Completion CallLLMWithRetry(const std::function<ai::Completion()>& attempt,
                                const std::function<bool()>& has_streamed, const std::stop_token& stop,
                                std::chrono::milliseconds pause = kRetryPause,
                                const std::function<void(std::chrono::seconds)>& on_wait = {},
                                std::chrono::milliseconds patience = {});

}  // namespace agents
