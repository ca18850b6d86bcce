#include "workspace/email_approvals/email_approvals.h"

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "runs/live/unsaved.h"
#include "runs/records/where_clause.h"
#include "runs/runs.h"

namespace workspace {
namespace {

runs::InstanceKey AskerOf(const EmailApproval& approval) {
    return {approval.project, approval.executionUid, approval.nodeId, approval.index, approval.loopIndex};
}

std::vector<EmailApprovalOperation> ReadOperations(storage::Connection& connection, const std::string& approval_id) {
    return connection.Select<EmailApprovalOperation>("where approval_id=? order by update_at, id", approval_id);
}

template <class... Values>
std::optional<EmailApprovals::Votes> ReadVotes(storage::Connection& connection, std::string_view where,
                                               const Values&... values) {
    auto approval = connection.Find<EmailApproval>(where, values...);
    if (!approval) return std::nullopt;
    std::vector<EmailApprovalOperation> operations = ReadOperations(connection, approval->approvalId);
    return EmailApprovals::Votes{*std::move(approval), std::move(operations)};
}

// The first find in all databases: links don't name their project.
template <class Read>
auto FindInAll(storage::Databases& databases, const Read& read) {
    for (storage::Database* database : databases.All())
        if (auto found = database->Read(read)) return found;
    return decltype(databases.Main().Read(read))();
}

void CloseAs(storage::Connection& connection, std::int64_t status, const runs::InstanceKey& asker) {
    connection.Update<EmailApproval>(
        "status=?, end_at=? where execution_uid=? and node_id=? and `index`=? and loop_index=? and status=?", status,
        base::SecondsText(base::Now()), asker.executionUid, asker.nodeId, asker.index, asker.loopIndex,
        EmailApproval::kOpen);
}

}  // namespace

std::int64_t ResultOf(std::string_view type, const std::vector<EmailApprovalOperation>& operations) {
    const std::int64_t deciding = type == "and" ? EmailApproval::kRejected : EmailApproval::kApproved;
    bool is_open = false;
    for (const EmailApprovalOperation& operation : operations) {
        if (operation.status == EmailApproval::kOpen) is_open = true;
        else if (type == "any" || operation.status == deciding) return operation.status;
    }
    return is_open ? EmailApproval::kOpen : -deciding;
}

std::optional<EmailApprovals::Votes> EmailApprovals::GetApprovalOf(const runs::InstanceKey& asker) {
    return databases_.OfProject(asker.project).Read([&](storage::Connection& connection) {
        return ReadVotes(connection, "where execution_uid=? and node_id=? and `index`=? and loop_index=?",
                         asker.executionUid, asker.nodeId, asker.index, asker.loopIndex);
    });
}

std::optional<EmailApprovals::Votes> EmailApprovals::GetEmailApproval(const std::string& approval_id) {
    return FindInAll(databases_, [&](storage::Connection& connection) {
        return ReadVotes(connection, "where approval_id=?", approval_id);
    });
}

std::optional<EmailApprovalOperation> EmailApprovals::GetEmailApprovalOperationById(std::int64_t id) {
    return FindInAll(databases_, [&](storage::Connection& connection) {
        return connection.Find<EmailApprovalOperation>("where id=?", id);
    });
}

void EmailApprovals::AddEmailApproval(storage::Connection& connection, EmailApproval approval,
                                      const std::vector<std::string>& members) {
    connection.Insert(approval);
    // In the order in which they are asked.
    std::int64_t id = base::RandomId();
    for (const std::string& member : members) {
        EmailApprovalOperation operation{.id = id++, .approvalId = approval.approvalId, .user = member};
        connection.Insert(operation);
    }
    runs_.Signal(connection, AskerOf(approval));
}

bool EmailApprovals::IsOpen(const EmailApproval& approval) {
    return databases_.OfProject(approval.project).Read([&](storage::Connection& connection) {
        return connection.Count<EmailApproval>("where id=? and status=?", approval.id, EmailApproval::kOpen) > 0;
    });
}

void EmailApprovals::SetSent(const EmailApproval& approval) {
    databases_.OfProject(approval.project).Write([&](storage::Connection& connection) {
        connection.Update<EmailApproval>("is_sent=? where id=?", true, approval.id);
    });
}

// Without the time of the change, by which votes are ordered: the member may have voted already.
void EmailApprovals::SetSent(const EmailApproval& approval, const EmailApprovalOperation& operation) {
    databases_.OfProject(approval.project).Write([&](storage::Connection& connection) {
        connection.Execute("update email_approval_operation set is_sent=? where id=?", true, operation.id);
    });
}

bool EmailApprovals::UpdateEmailApprovalOperationById(std::int64_t id, std::int64_t status,
                                                      const std::string& comment) {
    const auto operation = GetEmailApprovalOperationById(id);
    const auto votes = operation ? GetEmailApproval(operation->approvalId) : std::nullopt;
    if (!votes) throw base::Error(base::codes::kInternal, std::string(storage::kNoRow));
    const EmailApproval& approval = votes->approval;
    const auto refuse = [] { throw base::Error(base::codes::kInternal, std::string(kRepeatedVote)); };
    if (operation->status != EmailApproval::kOpen) refuse();
    if (approval.status != EmailApproval::kOpen || status == EmailApproval::kOpen)
        return approval.status == EmailApproval::kOpen;

    const runs::InstanceKey asker = AskerOf(approval);
    const auto vote = [&](storage::Connection& connection) {
        // From here on nobody else changes the approval until this vote is stored.
        const bool waits = runs_.Signal(connection, asker);
        const auto now = connection.Value<std::int64_t>("select status from email_approval where id=?", approval.id);
        if (now != EmailApproval::kOpen) return false;
        if (!waits) {
            CloseAs(connection, EmailApproval::kEnded, asker);
            return false;
        }
        if (connection.Update<EmailApprovalOperation>("status=?, comment=? where id=? and status=?", status, comment,
                                                      id, EmailApproval::kOpen) == 0)
            refuse();
        const std::int64_t result = ResultOf(approval.type, ReadOperations(connection, approval.approvalId));
        if (result != EmailApproval::kOpen) CloseAs(connection, result, asker);
        return true;
    };
    return databases_.OfProject(approval.project).Write(vote, runs::kRunIsolation);
}

void EmailApprovals::Close(storage::Connection& connection, const runs::InstanceKey& asker, runs::CancelReason reason) {
    // At the deadline a rejection counts, though it waited for the others.
    const auto rejections = [&] {
        return connection.Value<std::int64_t>(
            "select count(*) from email_approval_operation where status=? and approval_id in (select approval_id from "
            "email_approval where execution_uid=? and node_id=? and `index`=? and loop_index=?)",
            EmailApproval::kRejected, asker.executionUid, asker.nodeId, asker.index, asker.loopIndex);
    };
    const bool is_rejected = reason == runs::CancelReason::TimedOut && rejections() > 0;
    CloseAs(connection, is_rejected ? EmailApproval::kRejected : EmailApproval::kEnded, asker);
}

void EmailApprovals::ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) {
    const std::string of_runs = "where execution_uid " + runs::In(uids.size());
    std::vector<std::string> approvals;
    {
        const auto rows = connection.Run("select approval_id from email_approval " + of_runs, uids);
        while (rows->Next()) approvals.push_back(rows->Text(0));
    }
    for (const std::string& id : approvals) connection.Delete<EmailApprovalOperation>("where approval_id=?", id);
    connection.Change("delete from email_approval " + of_runs, uids);
}

}  // namespace workspace
