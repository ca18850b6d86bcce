#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"

namespace scripts {

// One run of an embedded interpreter.
struct Job {
    std::string code;
    // What its function main_handler gets.
    json::Object parameters;
    // The code is one expression that is true or false. It reaches nothing outside, and there is no main_handler.
    bool isCondition = false;
    std::int64_t memory = 0;  // bytes for its values; Lua keeps to it
    std::int64_t user = -1;   // whose rights it has; -1: the server's
};
BOOST_DESCRIBE_STRUCT(Job, (), (code, parameters, isCondition, memory, user))

// What came of it.
struct Returned {
    json::Value value;
    bool mayHoldJson = false;  // a text that is read as JSON where it is an object or a list
    std::string error;         // in the interpreter's words; "" when there was none
    std::int64_t memory = 0;   // bytes that the interpreter itself keeps
};
BOOST_DESCRIBE_STRUCT(Returned, (), (value, mayHoldJson, error, memory))

}  // namespace scripts
