#pragma once

#include <cstdint>
#include <optional>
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
struct Caller;

// Where outside parties answer runs that wait for them: other programs, and people who were asked by mail. Knowing the
// secret address is the only authorisation.
class WebHookApi {
public:
    WebHookApi(const config::CmdFlag& settings, runs::Runs& runs, workspace::EmailApprovals& approvals,
               const workspace::EmailApprovalPages& pages)
        : settings_(settings), runs_(runs), approvals_(approvals), pages_(pages) {}

    void Register(Routes& routes);

private:
    // What a link in a mail stands for: a member's vote, and the choice; 0 for neither.
    struct VoteLink {
        std::int64_t operation = 0;
        std::int64_t choice = 0;
    };
    // Nothing when it can't be read, which the reply has told then.
    std::optional<VoteLink> ReadLink(const std::string& data, const Reply& reply) const;
    void AskForVote(const Caller& caller, const std::string& data, const Reply& reply);
    void Vote(const Caller& caller, const std::string& data, const Reply& reply);
    void SendInfo(const std::string& approval_id, const Reply& reply);

    const config::CmdFlag& settings_;
    runs::Runs& runs_;
    workspace::EmailApprovals& approvals_;
    const workspace::EmailApprovalPages& pages_;
};

}  // namespace api
