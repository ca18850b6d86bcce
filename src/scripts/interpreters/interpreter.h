#pragma once

#include <span>

namespace scripts {

// Does the work of a copy of this program (scripts/processes/program_copy.h), and then never returns. Call it first in
// main.
void ServeAsInterpreter(std::span<const char* const> arguments);

}  // namespace scripts
