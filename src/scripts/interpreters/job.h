#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace scripts {

// One run of an embedded interpreter.
struct Job {
    std::string code;
    // What its function main_handler gets.
    json::Object parameters;
    // The code is one expression that is true or false. It has no access to files or programs, and there is no
    // main_handler.
    bool isCondition = false;
    bool isCustom = false;    // JavaScript of a custom node, which finds what custom_runtime.h lists
    std::int64_t memory = 0;  // the memory limit in bytes; Lua enforces it
};
BOOST_DESCRIBE_STRUCT(Job, (), (code, parameters, isCondition, isCustom, memory))

// A line that the code of a custom node has written to its log.
struct CustomAppLogEntry {
    std::string level;  // "log", "info", "warn" or "error"
    std::string message;
};
BOOST_DESCRIBE_STRUCT(CustomAppLogEntry, (), (level, message))

// The result of a Job.
struct Returned {
    json::Value value;
    bool mayHoldJson = false;   // a text that is read as JSON where it is an object or a list
    std::string error;          // the interpreter's message; "" when there was none
    bool isSpent = false;       // the interpreter has grown or changed, or has processes left: it must end
    bool lacksHandler = false;  // the error is that the code has no main_handler
    std::vector<CustomAppLogEntry> logs;
    bool isPart = false;  // these are lines that were written just now, and more follows
};
BOOST_DESCRIBE_STRUCT(Returned, (), (value, mayHoldJson, error, isSpent, lacksHandler, logs, isPart))

}  // namespace scripts
