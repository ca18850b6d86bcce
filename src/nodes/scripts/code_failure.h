#pragma once

#include <string_view>

#include "base/reason.h"

namespace nodes {

// The reason for what an interpreter said about the code in `setting`, without what helps no author. It names the line
// where the interpreter does and `has_lines` says that the setting shows that code.
base::Reason CodeFailure(std::string_view words, std::string_view setting, bool has_lines);

}  // namespace nodes
