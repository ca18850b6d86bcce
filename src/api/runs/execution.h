#pragma once

namespace runs {
class Runs;
}

namespace api {

class Routes;

// The runs of a project: what they did, what came out, and how to stop them.
class ExecutionApi {
public:
    explicit ExecutionApi(runs::Runs& runs) : runs_(runs) {}

    void Register(Routes& routes);

private:
    runs::Runs& runs_;
};

}  // namespace api
