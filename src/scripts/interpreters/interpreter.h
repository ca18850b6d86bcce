#pragma once

#include <span>
#include <string>
#include <vector>

namespace scripts {

// What a copy of this program does in place of serving. Its descriptor 3 is a socket to the server.
enum class Role { Lua, JavaScript, Keeper };

// The command line that starts one.
std::vector<std::string> CopyOfProgram(Role role);

// Never returns when the arguments ask for a role. Belongs in front of everything that the program does.
void ServeAsInterpreter(std::span<const char* const> arguments);

}  // namespace scripts
