#pragma once

#include <string>

// What an agent gives to a workflow that others call over HTTP. Models send either what its caller would send, or what
// its start node puts out, which has that as its "Body".
namespace api {

// The body of the call.
std::string BodyFromAgent(const std::string& data);
// The start node's output.
std::string StartDataFromAgent(const std::string& data);

}  // namespace api
