#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace scripts {

// What a process that was started from this same program does instead of serving. Its descriptor 3 is a socket to the
// server.
enum class Role { Lua, JavaScript, Reaper };

// The command line that starts one.
std::vector<std::string> CopyOfProgram(Role role);

// What such a command line says behind the program's name; nothing for the server's own.
std::optional<Role> RoleOf(std::span<const char* const> arguments);

}  // namespace scripts
