#pragma once

#include <string>

namespace config {
struct CmdFlag;
}
namespace runs {
class Runs;
}
namespace workspace {
class EmailApprovalPages;
class EmailApprovals;
}  // namespace workspace

namespace api {

class Reply;
class Routes;

// Where outside parties answer runs that wait for them: other programs, and people who were asked by mail. Knowing the
// secret address is the only authorisation.
class WebHookApi {
public:
    WebHookApi(const config::CmdFlag& settings, runs::Runs& runs, workspace::EmailApprovals& approvals,
               const workspace::EmailApprovalPages& pages)
        : settings_(settings), runs_(runs), approvals_(approvals), pages_(pages) {}

    void Register(Routes& routes);

private:
    void Vote(const std::string& data, const Reply& reply);
    void SendInfo(const std::string& approval_id, const Reply& reply);

    const config::CmdFlag& settings_;
    runs::Runs& runs_;
    workspace::EmailApprovals& approvals_;
    const workspace::EmailApprovalPages& pages_;
};

}  // namespace api
