#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/reason.h"
#include "scripts/interpreters/job.h"

namespace scripts {

// The code of a custom node, whose function main_handler gets the parameters.
struct CustomCode {
    std::string lang;  // "python" and "javascript" run as programs; everything else is JavaScript in an interpreter
    std::string code;
    json::Object parameters;
    std::chrono::seconds limit{60};
    std::string project;  // that runs it
    std::string author;   // the project whose people write it: another one's code gets none of this one's files
    std::string name;     // the files' names begin with it
};

// The program that runs some language.
struct Interpreter {
    std::string lang;
    bool available = false;
    std::string path;     // "built-in" for "js_vm"
    std::string version;  // "" when it doesn't tell
};
BOOST_DESCRIBE_STRUCT(Interpreter, (), (lang, available, path, version))

// The limit that the parameter "timeout" sets; a minute where it names none.
std::chrono::seconds CustomLimit(const json::Object& parameters);

// What came of it. The log is there after a failure, too.
struct CustomResult {
    json::Value output;
    std::vector<CustomAppLogEntry> logs;
    std::string error;  // "": there was none
    base::Reason reason;
};

}  // namespace scripts
