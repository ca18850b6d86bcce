#pragma once

#include <exception>

#include "base/json/json.h"

namespace agents {

// Why an agent has given no answer, as a json::PageText. Where only the provider knows, it holds the provider's words.
json::Object FailureText(const std::exception& error);

}  // namespace agents
