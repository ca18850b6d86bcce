#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/time.h"
#include "workspace/email_approvals/email_approvals.h"

namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config

namespace workspace {

class Views;

// What people see of an approval: its mails, and the pages behind their links.
class EmailApprovalPages {
public:
    EmailApprovalPages(const Views& views, const config::Catalogues& catalogues, const config::CmdFlag& settings)
        : views_(views), catalogues_(catalogues), settings_(settings) {}

    struct MailText {
        std::string html;
        std::string plain;
    };
    // Only a member's mail has a vote. It may be given until `end`.
    MailText Mail(const EmailApproval& approval, const EmailApprovalOperation* vote, base::Time end) const;
    // Asks whoever has followed a link whether this is to be the answer.
    std::string QuestionPage(const EmailApproval& approval, std::int64_t choice) const;
    std::string VotePage(const EmailApproval& approval, const EmailApprovalOperation& vote) const;
    // `refusal` is why a vote didn't count.
    std::string InfoPage(const EmailApprovals::Votes& votes, std::string_view refusal = {}) const;

private:
    json::Object ValuesOf(const EmailApproval& approval) const;
    std::string TimeFor(const EmailApproval& approval, std::string_view time) const;
    std::string Fill(std::string_view view, const EmailApproval& approval, json::Object values) const;

    const Views& views_;
    const config::Catalogues& catalogues_;
    const config::CmdFlag& settings_;
};

}  // namespace workspace
