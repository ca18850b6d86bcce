#pragma once

#include <string>

#include "base/time.h"
#include "workspace/email_approvals/email_approvals.h"

namespace config {
struct CmdFlag;
}

namespace workspace {

class Views;

// What people see of an approval: its mails, and the pages behind their links.
class EmailApprovalPages {
public:
    EmailApprovalPages(const Views& views, const config::CmdFlag& settings) : views_(views), settings_(settings) {}

    struct MailText {
        std::string html;
        std::string plain;
    };
    // Only a member's mail has a vote. It may be given until `end`.
    MailText Mail(const EmailApproval& approval, const EmailApprovalOperation* vote, base::Time end) const;
    std::string VotePage(const EmailApproval& approval, const EmailApprovalOperation& vote) const;
    std::string InfoPage(const EmailApprovals::Votes& votes) const;

private:
    const Views& views_;
    const config::CmdFlag& settings_;
};

}  // namespace workspace
