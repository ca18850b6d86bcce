#pragma once

#include "scripts/interpreters/interpreter.h"

namespace scripts {

// Interpreters and the reaper are copies of the running program. A test program that runs scripts must include this in
// one of its files, or each copy would run the tests again.
[[gnu::constructor]] static void ServeInTestProgram(int count, char** arguments) {
    ServeAsInterpreter(std::span<const char* const>(arguments, static_cast<std::size_t>(count)).subspan(1));
}

}  // namespace scripts
