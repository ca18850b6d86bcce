#pragma once

namespace runs {
class Runs;
}
namespace workflows {
class NodeTypes;
}

namespace api {

class Routes;

// The runs of a project: what they did, what came out, and how to stop them.
class ExecutionApi {
public:
    ExecutionApi(const workflows::NodeTypes& types, runs::Runs& runs) : types_(types), runs_(runs) {}

    void Register(Routes& routes);

private:
    const workflows::NodeTypes& types_;
    runs::Runs& runs_;
};

}  // namespace api
