#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "workspace/approvals/approval.h"

namespace workspace {

// Whether every approver must vote, or the first vote decides. Any other rule is never decided.
bool NeedsAll(std::string_view attr);
bool NeedsAny(std::string_view attr);

// What the votes, in the order of their ids, come to: approved, rejected, or still pending. It is cancelled when nobody
// is left who could decide it.
std::int64_t GetApprovalResult(std::string_view attr, const std::vector<ApprovalOperation>& votes);

}  // namespace workspace
