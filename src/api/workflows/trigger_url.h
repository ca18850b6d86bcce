#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace config {
struct CmdFlag;
}
namespace workflows {
struct NodeType;
}
namespace workspace {
class Forms;
}

namespace api {

// The address of a published API. Only those characters of its path are encoded that a client would read otherwise.
std::string ApiUrl(const config::CmdFlag& settings, std::string_view path);

// Where callers reach a workflow with this start node and token, or people the form that starts it; "" when there is no
// such address.
std::string TriggerUrl(const config::CmdFlag& settings, workspace::Forms& forms, const workflows::NodeType& start,
                       std::int64_t workflow_id, std::string_view trigger_token);

}  // namespace api
