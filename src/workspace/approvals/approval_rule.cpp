/*
 * Reduces an approval's rule and the states of its votes to one state for the whole approval,
 * without touching the database.
 */
#include "workspace/approvals/approval_rule.h"

#include <algorithm>

#include "base/text/values.h"

namespace workspace {

using namespace approval_status;

// Documents in use also have the rules' old Chinese names.
bool NeedsAll(std::string_view attr) { return base::SameIgnoringCase(attr, "all") || attr == "会签"; }
bool NeedsAny(std::string_view attr) { return base::SameIgnoringCase(attr, "any") || attr == "或签"; }

std::int64_t GetApprovalResult(std::string_view attr, const std::vector<ApprovalOperation>& votes) {
    const auto has = [&](std::int64_t status) {
        return std::ranges::find(votes, status, &ApprovalOperation::status) != votes.end();
    };
    if (NeedsAny(attr)) {
        // The first decided vote in the given order wins, so {-1, 1} is rejected.
        for (const ApprovalOperation& vote : votes)
            if (vote.status == kApproved || vote.status == kRejected) return vote.status;
        return has(kPending) ? kPending : kCancelled;
    }
    if (NeedsAll(attr)) {
        // Without the check for no votes, an empty list would fall through to approved.
        if (votes.empty() || has(kCancelled)) return kCancelled;
        // Everyone is waited for, even after a rejection: {-1, 0} is still pending.
        if (has(kPending)) return kPending;
        return has(kRejected) ? kRejected : kApproved;
    }
    return kPending;
}

}  // namespace workspace
