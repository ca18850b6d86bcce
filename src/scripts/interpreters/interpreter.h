#pragma once

#include <span>
#include <string>
#include <vector>

namespace scripts {

// What a helper process, started from this same program, does instead of serving. Its descriptor 3 is a socket to the
// server.
enum class Role { Lua, JavaScript, Reaper };

// The command line that starts one.
std::vector<std::string> CopyOfProgram(Role role);

// Never returns when the arguments name a role. Call it first in main.
void ServeAsInterpreter(std::span<const char* const> arguments);

}  // namespace scripts
