#pragma once

namespace workspace {
class Approvals;
}

namespace api {

class Routes;

// What people are asked to approve, and their votes.
class ApprovalApi {
public:
    explicit ApprovalApi(workspace::Approvals& approvals) : approvals_(approvals) {}

    void Register(Routes& routes);

private:
    workspace::Approvals& approvals_;
};

}  // namespace api
