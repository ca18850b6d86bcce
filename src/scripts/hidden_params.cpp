/*
 * Completes the command line of an interpreter so that the parameters don't appear on it.
 * SetVariables puts each into a numbered variable and lists their names in QUENRIFT_PARAMS. A
 * prelude in the script's language reads that list, appends the values to the arguments and
 * removes the variables, so programs that the script starts don't inherit them.
 */
#include "scripts/hidden_params.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace scripts {
namespace {

// Tracebacks leave out the frame of these lines. The code finds modules in the folder where it starts, too, but only
// after Python's own.
constexpr const char* kPython = R"(import os, sys
sys.argv = sys.argv[1:] + [os.environ.pop(name) for name in os.environ.pop("QUENRIFT_PARAMS").split()]
__file__ = sys.argv[0]
sys.path[0] = os.path.dirname(__file__)
sys.path.append(os.getcwd())
sys.excepthook = lambda kind, error, trace, show=sys.excepthook: show(
    kind, error.with_traceback(trace and trace.tb_next), trace and trace.tb_next)
del os, sys
exec(compile(__import__("io").FileIO(__file__).readall(), __file__, "exec")))";

// Clearing execArgv keeps the --require option from the script, and from the Node processes it
// forks, which would take it over.
constexpr const char* kJavaScript = R"(process.execArgv.length = 0;
for (const name of process.env.QUENRIFT_PARAMS?.split(" ") ?? []) {
  process.argv.push(process.env[name]);
  delete process.env[name];
}
delete process.env.QUENRIFT_PARAMS;)";

// Calling putenv with a bare name removes the variable. Both forms of argv and argc are set, since
// a script may read either.
constexpr const char* kPhp = R"(<?php
$_SERVER['argv'] = $argv = array_merge($argv, array_map(function ($name) {
    $value = getenv($name);
    putenv($name);
    return $value;
}, explode(' ', getenv('QUENRIFT_PARAMS'))));
$_SERVER['argc'] = $argc = count($argv);)";

// Returns the variables' names, which QUENRIFT_PARAMS holds, too.
std::vector<std::string> SetVariables(Command& command, const std::vector<std::string>& params) {
    std::vector<std::string> names;
    for (const std::string& param : params) {
        // Numbered from 0 and free of spaces, so two parameters give "QUENRIFT_PARAM_0
        // QUENRIFT_PARAM_1", which the preludes can split again.
        names.push_back(fmt::format("QUENRIFT_PARAM_{}", names.size()));
        command.variables[names.back()] = param;
    }
    command.variables["QUENRIFT_PARAMS"] = fmt::format("{}", fmt::join(names, " "));
    return names;
}

void Append(Command& command, std::initializer_list<std::string> arguments) {
    command.arguments.insert(command.arguments.end(), arguments);
}

}  // namespace

void AddPythonScript(Command& command, const std::string& file, const std::vector<std::string>& params, Scratch&) {
    SetVariables(command, params);
    // After -c, Python's sys.argv is "-c" and the file. The prelude drops the first.
    Append(command, {"-c", kPython, file});
}

void AddJavaScript(Command& command, const std::string& file, const std::vector<std::string>& params,
                   Scratch& scratch) {
    SetVariables(command, params);
    Append(command, {"--require", scratch.AddFile(".cjs", kJavaScript), file});
}

void AddPhpScript(Command& command, const std::string& file, const std::vector<std::string>& params, Scratch& scratch) {
    SetVariables(command, params);
    Append(command, {"-d", "auto_prepend_file=" + scratch.AddFile(".php", kPhp), file});
}

void AddShellScript(Command& command, const std::string& file, const std::vector<std::string>& params, Scratch&) {
    const auto names = SetVariables(command, params);
    // Two parameters give: set -- "$QUENRIFT_PARAM_0" "$QUENRIFT_PARAM_1". The quotes keep spaces
    // within a value, while the list after unset stays unquoted so that it falls apart into names.
    // The file arrives as $0 and runs in the same shell, which keeps the arguments.
    const std::string lines =
        fmt::format(R"(set -- "${}"; unset $QUENRIFT_PARAMS QUENRIFT_PARAMS; . "$0")", fmt::join(names, R"(" "$)"));
    Append(command, {"-c", lines, file});
}

}  // namespace scripts
