#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "storage/database.h"
#include "workspace/approvals/approval.h"

namespace accounts {
class Users;
}
namespace runs {
struct InstanceKey;
class Runs;
}  // namespace runs

namespace workspace {

// Stands in the title of a notice, in front of the question: by this, the notice is found again for its vote.
std::string MarkOf(const ApprovalOperation& vote);

// What people are asked to approve. An approval lies in its project's database, where votes, time-outs and stops take
// turns with the run that waits.
class Approvals final : public accounts::DataOwner {
public:
    Approvals(storage::Databases& databases, accounts::Users& users, runs::Runs& runs)
        : databases_(databases), users_(users), runs_(runs) {}

    struct Labels {
        std::string yes;
        std::string no;
    };
    struct Approver {
        std::string user;
        std::string telegramId;  // where a bot is to ask; "": nowhere
    };

    // With its votes, in the order of their ids. Nothing when this instance hasn't asked yet.
    std::optional<RespData> GetApproval(const runs::InstanceKey& asker);
    std::optional<Approval> GetApprovalDetail(const std::string& project, std::int64_t id);
    // For one of the user's votes.
    Approval GetApprovalOf(const ApprovalOperation& vote);
    // What people have voted so far, in that order.
    std::vector<ApprovalOperation> GetGivenVotes(const Approval& approval);
    // Whether this person is or was asked for a vote, and not somebody who had the name before.
    bool IsAsked(const Approval& approval, const std::string& user);

    // The user's votes in all projects, newest first: with "todo" those to give, with "done" those given, with "asked"
    // also those that weren't needed any more.
    accounts::Page<ApprovalOperation> GetApprovalOperationList(const std::string& user, std::string_view keyword,
                                                               std::string_view status, std::int64_t limit,
                                                               std::int64_t offset);
    std::optional<ApprovalOperation> GetApprovalOperationById(std::int64_t id);
    // Only one of the user's own votes.
    std::optional<ApprovalOperation> GetOwnVote(const std::string& user, std::int64_t id);
    // Until the approval is decided, a further vote replaces the user's earlier one. What `also` writes is stored with
    // it. Throws Error when it doesn't count.
    void SubmitApproval(std::int64_t id, const std::string& user, std::int64_t status, const std::string& comment,
                        const std::function<void(storage::Connection&)>& also = {});
    // A bot has asked for this vote.
    void SetAsked(const ApprovalOperation& vote);

    // Stores the approval with a pending vote for each of these people, as a part of the transaction that parks the
    // node which asks. Returns the votes.
    static std::vector<ApprovalOperation> AddApproval(storage::Connection& connection, Approval approval,
                                                      const std::vector<Approver>& approvers, const Labels& labels);
    // Closes what is still pending, within a transaction that has locked the run.
    static void UpdateApprovalStatus(storage::Connection& connection, const runs::InstanceKey& asker,
                                     std::int64_t status);
    // The same at its deadline, when a rejection counts, though it waited for the others.
    static void TimeOut(storage::Connection& connection, const runs::InstanceKey& asker);

    // A run may have asked somebody while the account was being deleted: it must not wait for ever.
    void WithdrawDeletedUsers();
    void ForgetUser(const std::string& name) override;
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;

private:
    void ForgetUser(storage::Database& database, const std::string& name);

    storage::Databases& databases_;
    accounts::Users& users_;
    runs::Runs& runs_;
};

}  // namespace workspace
