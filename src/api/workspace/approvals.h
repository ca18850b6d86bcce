#pragma once

namespace accounts {
class Projects;
}
namespace workspace {
class Approvals;
}

namespace api {

class AskingRuns;
class Routes;

// What people are asked to approve, and their votes.
class ApprovalApi {
public:
    ApprovalApi(accounts::Projects& projects, workspace::Approvals& approvals, const AskingRuns& runs)
        : projects_(projects), approvals_(approvals), runs_(runs) {}

    void Register(Routes& routes);

private:
    accounts::Projects& projects_;
    workspace::Approvals& approvals_;
    const AskingRuns& runs_;
};

}  // namespace api
