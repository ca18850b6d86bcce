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

// Where outside callers reach a workflow with this start node and token; "" when there is no such address.
std::string TriggerUrl(const config::CmdFlag& settings, const workflows::NodeType& start,
                       std::string_view trigger_token);

}  // namespace api
