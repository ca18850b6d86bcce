#pragma once

namespace config {
struct CmdFlag;
}
namespace state {
class NodeList;
}
namespace storage {
class Databases;
}
namespace versions {
class Upgrade;
}

namespace api {

class Routes;

// The machines of the installation, and the program's own version.
class SystemApi {
public:
    SystemApi(const config::CmdFlag& settings, storage::Databases& databases, state::NodeList& nodes,
              versions::Upgrade& upgrade)
        : settings_(settings), databases_(databases), nodes_(nodes), upgrade_(upgrade) {}

    void Register(Routes& routes);

private:
    const config::CmdFlag& settings_;
    storage::Databases& databases_;
    state::NodeList& nodes_;
    versions::Upgrade& upgrade_;
};

}  // namespace api
