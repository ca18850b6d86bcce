#pragma once

#include <string>
#include <string_view>

namespace config {
struct CmdFlag;
}
namespace workflows {
struct NodeType;
}

namespace api {

// The address of a published API. Only those characters of its path are encoded that a client would read otherwise.
std::string ApiUrl(const config::CmdFlag& settings, std::string_view path);

// Where outside callers reach a workflow with this start node and token; "" when there is no such address.
std::string TriggerUrl(const config::CmdFlag& settings, const workflows::NodeType& start,
                       std::string_view trigger_token);

}  // namespace api
