#pragma once

namespace config {
struct CmdFlag;
}
namespace state {
class NodeList;
}

namespace api {

class Routes;

// The state of the installation.
class SystemApi {
public:
    SystemApi(const config::CmdFlag& settings, state::NodeList& nodes) : settings_(settings), nodes_(nodes) {}

    void Register(Routes& routes);

private:
    const config::CmdFlag& settings_;
    state::NodeList& nodes_;
};

}  // namespace api
