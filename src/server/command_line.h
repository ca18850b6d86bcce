#pragma once

#include <optional>
#include <span>
#include <string>

#include "config/settings.h"

namespace server {

// Reads the arguments into the settings. Returns the exit code when the process should end at once: 0 after the help
// text, 1 after a mistake, which is printed.
std::optional<int> ReadCommandLine(std::span<const char* const> arguments, config::CmdFlag& flag);

}  // namespace server
