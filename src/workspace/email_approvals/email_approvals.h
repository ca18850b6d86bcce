#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "storage/database.h"
#include "workspace/email_approvals/email_approval.h"

namespace runs {
enum class CancelReason : std::uint8_t;
struct InstanceKey;
class Runs;
}  // namespace runs

namespace workspace {

// What runs ask people by mail. An approval lies in its project's database, where votes, time-outs and stops take turns
// with the run that waits. Each of them closes it only while it is open, so it is decided once.
class EmailApprovals final : public accounts::DataOwner {
public:
    EmailApprovals(storage::Databases& databases, runs::Runs& runs) : databases_(databases), runs_(runs) {}

    // An approval with its votes, the least recently changed first.
    struct Votes {
        EmailApproval approval;
        std::vector<EmailApprovalOperation> operations;
    };
    // Nothing when this instance hasn't asked yet.
    std::optional<Votes> GetApprovalOf(const runs::InstanceKey& asker);
    std::optional<Votes> GetEmailApproval(const std::string& approval_id);
    std::optional<EmailApprovalOperation> GetEmailApprovalOperationById(std::int64_t id);

    // Within the save with which its asker begins to wait. The asker runs again once that is durable: nobody must get a
    // link whose vote doesn't exist.
    void AddEmailApproval(storage::Connection& connection, EmailApproval approval,
                          const std::vector<std::string>& members);
    bool IsOpen(const EmailApproval& approval);
    void SetSent(const EmailApproval& approval);
    void SetSent(const EmailApproval& approval, const EmailApprovalOperation& operation);

    static constexpr std::string_view kRepeatedVote = "repeat operation";
    // A member's vote, or 0, which changes nothing. False when the approval was closed before. Throws Error for a
    // second vote, with this text, and when there is no such member.
    bool UpdateEmailApprovalOperationById(std::int64_t id, std::int64_t status, const std::string& comment);

    // Ends it, unless it is decided. For a transaction that has locked the run.
    static void Close(storage::Connection& connection, const runs::InstanceKey& asker, runs::CancelReason reason);

    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;

private:
    storage::Databases& databases_;
    runs::Runs& runs_;
};

// What the votes, in the order in which they were given, come to under a rule; 0 while that is open.
std::int64_t ResultOf(std::string_view type, const std::vector<EmailApprovalOperation>& operations);

}  // namespace workspace
