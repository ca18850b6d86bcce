#pragma once

#include <string>

#include "base/json/json.h"

namespace agents {

// What a YAML text says, as JSON; an empty text gives null. Keys that aren't texts keep the words that stand there.
// Throws Error when it is no YAML, or far larger than it looks.
json::Value ParseYaml(const std::string& text);

}  // namespace agents
