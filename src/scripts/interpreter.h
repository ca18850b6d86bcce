#pragma once

#include <span>
#include <string>
#include <string_view>

namespace scripts {

// The argument that turns this program into an interpreter, followed by the language.
inline constexpr std::string_view kInterpreterArgument = "--interpreter=";
// Where it gets its jobs.
inline constexpr int kJobs = 3;

// Never returns when the arguments ask for an interpreter: then this process runs people's code until nobody sends it
// any. Belongs in front of everything that the program does.
void ServeAsInterpreter(std::span<const char* const> arguments);

}  // namespace scripts
