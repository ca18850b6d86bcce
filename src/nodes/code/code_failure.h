#pragma once

#include <string>
#include <string_view>

#include "base/reason.h"

namespace nodes {

// The failure reason for an interpreter's error message about the code in `setting`, without the parts that don't help
// its author. It names the line if the interpreter does and `has_lines` says that the setting shows that code.
base::Reason CodeFailure(std::string_view words, std::string_view setting, bool has_lines);
// The same message as the code itself has thrown it, for the nodes behind it: built-in JavaScript ends with the line.
std::string WithoutLine(std::string_view words);

}  // namespace nodes
