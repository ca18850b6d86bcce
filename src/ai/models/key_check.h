#pragma once

#include <string>

namespace ai {

class Completions;

// Asks the provider for a word. Throws ModelError when it refuses the key or doesn't know the model. One that can't
// answer now may do so later.
void CheckKey(Completions& completions, const std::string& project, const std::string& provider,
              const std::string& api_key, const std::string& model = "auto");

}  // namespace ai
