#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "workflows/document/expression.h"

namespace engine {

// A text with the values of its expressions, one for each in their order, written as `escaping` says (see
// workflows::NodeSetting). Throws Error for a value that would lead an address out of its path.
std::string FillText(const workflows::Template& text, const std::vector<std::string>& values,
                     std::string_view escaping);

}  // namespace engine
