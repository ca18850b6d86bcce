#pragma once

namespace workflows {
class Workflows;
}
namespace workspace {
class Approvals;
}

namespace api {

class Routes;

// What people are asked to approve, and their votes.
class ApprovalApi {
public:
    ApprovalApi(workspace::Approvals& approvals, workflows::Workflows& workflows)
        : approvals_(approvals), workflows_(workflows) {}

    void Register(Routes& routes);

private:
    workspace::Approvals& approvals_;
    workflows::Workflows& workflows_;
};

}  // namespace api
