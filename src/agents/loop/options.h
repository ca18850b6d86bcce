#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace agents {

// The answers from which a model lets people choose. Nothing unless the text is a JSON list.
std::optional<std::vector<std::string>> OptionsIn(std::string_view text);

}  // namespace agents
