#pragma once

#include <string>
#include <vector>

#include "scripts/processes/child.h"
#include "scripts/scratch.h"

// Everybody on the machine can read a command line, but not an environment. So parameters travel in variables, and a
// few lines in the script's language turn them into its arguments before it begins.
namespace scripts {

// Each completes a command that holds only its interpreter.
using AddScriptWithParams = void(Command& command, const std::string& file, const std::vector<std::string>& params,
                                 Scratch& scratch);
AddScriptWithParams AddPythonScript, AddJavaScript, AddPhpScript, AddShellScript;

}  // namespace scripts
