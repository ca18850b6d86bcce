/*
 * Keeps approvals and their votes in the database of their project and takes them from pending to
 * a final state. AddApproval writes an approval with one vote for each approver, SubmitApproval
 * records an answer and lets GetApprovalResult decide, and both SubmitApproval and TimeOut close
 * through UpdateApprovalStatus. A vote's id doesn't tell its project, so searches by that id try
 * one database after another. Casting a vote and withdrawing one both call Signal for the run
 * before they change anything, and this order has to stay.
 */
#include "workspace/approvals/approvals.h"

#include <fmt/format.h>

#include "accounts/messages/messages.h"
#include "accounts/page_of_all.h"
#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "base/crypto/crypto.h"
#include "base/reason.h"
#include "runs/records/where_clause.h"
#include "runs/runs.h"
#include "workspace/approvals/approval_rule.h"

namespace workspace {

using namespace approval_status;

namespace {

// The votes of a person.
const std::string kOwned = fmt::format("where user=? and user_is_gone=0 and {}", accounts::kMayAsk);

// Names the node instance that waits for the approval. The two indexes belong to it, because the
// same node of a run can ask more than once.
runs::InstanceKey AskerOf(const Approval& approval) {
    return {approval.project, approval.executionUid, approval.appInstId, approval.index, approval.loopIndex};
}

// The project isn't part of the condition: the caller has already chosen the database by it.
std::optional<Approval> Find(storage::Connection& connection, const runs::InstanceKey& asker) {
    return connection.Find<Approval>("where execution_uid=? and app_inst_id=? and `index`=? and loop_index=?",
                                     asker.executionUid, asker.nodeId, asker.index, asker.loopIndex);
}

std::optional<Approval> Find(storage::Connection& connection, std::int64_t id) {
    return connection.Find<Approval>("where id=?", id);
}

// Ordered by id, which is the order of asking, because GetApprovalResult lets the first decided
// vote win. Votes that were no longer needed are left out.
std::vector<ApprovalOperation> VotesOn(storage::Connection& connection, const Approval& approval) {
    return connection.Select<ApprovalOperation>("where approval_id=? and status<>? order by id", approval.id,
                                                kNotNeeded);
}

// Whoever has nothing to decide any more needs no notice of it.
void SetNoticeRead(storage::Connection& connection, const ApprovalOperation& vote) {
    // The notice is found by the user and the mark, so a vote that holds only its id and user is
    // enough here.
    accounts::Messages::SetTaskRead(connection, vote.user, MarkOf(vote));
}

}  // namespace

// Vote 42 gives " [42]-". The brackets close off the number, so the mark of vote 4 isn't found
// inside that of vote 42.
std::string MarkOf(const ApprovalOperation& vote) { return fmt::format(" [{}]-", vote.id); }

// Gives nothing if this node instance hasn't asked.
std::optional<RespData> Approvals::GetApproval(const runs::InstanceKey& asker) {
    return databases_.OfProject(asker.project).Read([&](storage::Connection& connection) -> std::optional<RespData> {
        std::optional<Approval> approval = Find(connection, asker);
        if (!approval) return std::nullopt;
        std::vector<ApprovalOperation> votes = VotesOn(connection, *approval);
        return RespData{*std::move(approval), std::move(votes)};
    });
}

// The id alone would also find an approval of another project in the same database.
std::optional<Approval> Approvals::GetApprovalDetail(const std::string& project, std::int64_t id) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Find<Approval>("where id=? and project=?", id, project);
    });
}

// If the approval is gone the caller gets a blank one, which can be told by its id of 0.
Approval Approvals::GetApprovalOf(const ApprovalOperation& vote) {
    return GetApprovalDetail(vote.project, vote.approvalId).value_or(Approval());
}

// In the order in which they were given, going by the time of the last change. The id settles
// equal times.
std::vector<ApprovalOperation> Approvals::GetGivenVotes(const Approval& approval) {
    return databases_.OfProject(approval.project).Read([&](storage::Connection& connection) {
        return connection.Select<ApprovalOperation>("where approval_id=? and status in (?, ?) order by update_at, id",
                                                    approval.id, kApproved, kRejected);
    });
}

// Any state of the vote counts, so somebody who has already answered, or whose vote was not
// needed, still belongs to the approval.
bool Approvals::IsAsked(const Approval& approval, const std::string& user) {
    return databases_.OfProject(approval.project).Read([&](storage::Connection& connection) {
        return connection.Count<ApprovalOperation>("where approval_id=? and user=? and user_is_gone=0", approval.id,
                                                   user) > 0;
    });
}

accounts::Page<ApprovalOperation> Approvals::GetApprovalOperationList(const std::string& user, std::string_view keyword,
                                                                      std::string_view status, std::int64_t limit,
                                                                      std::int64_t offset) {
    // Placeholders are filled by position: the user and the silenced projects for the part in
    // kOwned, then the keyword. A condition added before the keyword would shift them.
    std::string where = kOwned + " and lower(name) like lower(?) escape '!'";
    if (status == "todo") where += " and status=0";
    if (status == "done") where += " and status in (1, -1)";
    // Only "asked" also shows the votes that others made unnecessary. An unknown or empty status
    // gives everything but these.
    if (status != "asked") where += fmt::format(" and status<>{}", kNotNeeded);
    return accounts::PageOfAll<ApprovalOperation>(databases_, where, limit, offset, user,
                                                  accounts::GetSilencedProjects(databases_, user),
                                                  storage::Containing(keyword));
}

// Finds the vote whoever it belongs to. GetOwnVote is the one that checks the user.
std::optional<ApprovalOperation> Approvals::GetApprovalOperationById(std::int64_t id) {
    for (storage::Database* database : databases_.All()) {
        auto vote = database->Read(
            [&](storage::Connection& connection) { return connection.Find<ApprovalOperation>("where id=?", id); });
        if (vote) return vote;
    }
    return std::nullopt;
}

std::optional<ApprovalOperation> Approvals::GetOwnVote(const std::string& user, std::int64_t id) {
    const std::string silenced = accounts::GetSilencedProjects(databases_, user);
    for (storage::Database* database : databases_.All()) {
        auto vote = database->Read([&](storage::Connection& connection) {
            return connection.Find<ApprovalOperation>(kOwned + " and id=?", user, silenced, id);
        });
        if (vote) return vote;
    }
    return std::nullopt;
}

// Without the time of the change, which tells when somebody has voted.
void Approvals::SetAsked(const ApprovalOperation& vote) {
    databases_.OfProject(vote.project).Write([&](storage::Connection& connection) {
        // The time of change must stay as it is, since GetGivenVotes sorts by it.
        connection.Execute("update approval_operation set telegram_id='' where id=?", vote.id);
    });
}

// Looks for the database that holds the vote, then does everything else in one write: signal the
// run, store the vote, count again, close the approval if it is decided, and run the caller's
// addition. It returns normally only if the vote was stored.
void Approvals::SubmitApproval(std::int64_t id, const std::string& user, std::int64_t status,
                               const std::string& comment, const std::function<void(storage::Connection&)>& also) {
    if (status != kApproved && status != kRejected) throw base::Error(base::codes::kInvalidParams, "a vote is 1 or -1");
    // Also a vote that the project wouldn't ask for any more.
    const std::string silenced = accounts::GetProjectsWithout(databases_, user);
    for (storage::Database* database : databases_.All()) {
        const auto asked = database->Read([&](storage::Connection& connection) -> std::optional<Approval> {
            // A vote that is no longer needed isn't found here, so it ends in the error after the
            // loop.
            const auto vote =
                connection.Find<ApprovalOperation>(kOwned + " and id=? and status<>?", user, silenced, id, kNotNeeded);
            return vote ? Find(connection, vote->approvalId) : std::nullopt;
        });
        if (!asked) continue;
        const base::Failure finished(base::codes::kInternal, fmt::format("[{}] {} is finished", asked->id, asked->name),
                                     base::OnPages("approvals.too_late"));
        const auto cast = [&](storage::Connection& connection) {
            // Signal has to come before the approval is read: the state read earlier may have
            // changed since. False means that the run can't take the answer any more.
            if (!runs_.Signal(connection, AskerOf(*asked))) {
                // Its run has ended without being able to close it.
                UpdateApprovalStatus(connection, AskerOf(*asked), kCancelled);
                // Returned and not thrown, so that the write keeps the cancellation. The error
                // follows once it is stored.
                return false;
            }
            // Read only now that nothing else can decide it.
            const std::optional<Approval> approval = Find(connection, asked->id);
            // Only the approval has to be pending. A vote already given can be changed until then:
            // under "All" somebody may turn a 1 into a -1 while others are still awaited. A
            // cancelled vote stays cancelled, and updating no row counts as too late.
            if (!approval || approval->status != kPending ||
                connection.Update<ApprovalOperation>("status=?, comment=?, telegram_id='' where id=? and status<>?",
                                                     status, comment, id, kCancelled) == 0)
                throw finished;
            SetNoticeRead(connection, {.id = id, .user = user});
            // The votes are read again after the update, so the new one is among them. Under
            // "All", an earlier 1 and this 1 give {1, 1}, which is approved. With a third vote
            // still at 0 the approval stays open.
            const std::int64_t result = GetApprovalResult(approval->attr, VotesOn(connection, *approval));
            // The vote has to be stored before this closes the approval, because closing
            // overwrites whatever is still pending.
            if (result == kApproved || result == kRejected)
                UpdateApprovalStatus(connection, AskerOf(*approval), result);
            if (also) also(connection);
            return true;
        };
        // The caller's addition belongs to the same write as the vote, so the two are kept or lost
        // together.
        if (database->Write(cast, runs::kRunIsolation)) return;
        throw finished;
    }
    // No database holds such an open vote for this user.
    base::ThrowInternal(std::string(storage::kNoRow), base::OnPages("approvals.too_late"));
}

std::vector<ApprovalOperation> Approvals::AddApproval(storage::Connection& connection, Approval approval,
                                                      const std::vector<Approver>& approvers, const Labels& labels) {
    // Has to come first: storing gives the approval the id that each vote refers to.
    connection.Insert(approval);
    std::vector<ApprovalOperation> votes;
    // In the order in which they are asked.
    std::int64_t id = base::RandomId();
    // Consecutive ids from a random start, such as 700, 701 and 702, let a sort by id bring back
    // this order.
    for (const auto& [user, telegram_id] : approvers) {
        votes.push_back({.id = id++,
                         .executionUid = approval.executionUid,
                         .approvalId = approval.id,
                         .user = user,
                         .project = approval.project,
                         .name = approval.name,
                         .yesLabel = labels.yes,
                         .noLabel = labels.no,
                         .telegramId = telegram_id});
        connection.Insert(votes.back());
    }
    return votes;
}

// Closes an approval once. Only a pending one is changed, so whichever of a decision, a timeout
// and a cancellation comes first stands, and a later call does nothing, not even to the votes.
void Approvals::UpdateApprovalStatus(storage::Connection& connection, const runs::InstanceKey& asker,
                                     std::int64_t status) {
    const std::optional<Approval> approval = Find(connection, asker);
    if (!approval ||
        connection.Update<Approval>("status=?, end_at=?, is_timeout=? where id=? and status=?", status,
                                    base::SecondsText(base::Now()), status == kTimedOut, approval->id, kPending) == 0)
        return;
    // Read before the update below, after which no vote is pending and the notices to mark
    // couldn't be found.
    const auto pending =
        connection.Select<ApprovalOperation>("where approval_id=? and status=?", approval->id, kPending);
    for (const ApprovalOperation& vote : pending) SetNoticeRead(connection, vote);
    const bool is_decided = status == kApproved || status == kRejected;
    // A decision makes the open votes unnecessary, while a timeout or cancellation passes its own
    // state on to them. With three votes under "Any" and one approval, the other two become -98.
    // If time runs out on all three, each becomes -99. Votes already given are kept.
    connection.Update<ApprovalOperation>("status=?, telegram_id='' where approval_id=? and status=?",
                                         is_decided ? kNotNeeded : status, approval->id, kPending);
}

void Approvals::TimeOut(storage::Connection& connection, const runs::InstanceKey& asker) {
    const std::optional<Approval> approval = Find(connection, asker);
    if (!approval) return;
    // Under "All" a rejection doesn't close the approval while others are awaited. When time runs
    // out it counts after all: {-1, 0} ends as rejected and without the timeout mark, {1, 0} as
    // timed out.
    const bool is_rejected =
        connection.Count<ApprovalOperation>("where approval_id=? and status=?", approval->id, kRejected) > 0;
    UpdateApprovalStatus(connection, asker, is_rejected ? kRejected : kTimedOut);
}

// Finds pending votes whose user has no account any more, and forgets that user in the database at
// hand.
void Approvals::WithdrawDeletedUsers() {
    accounts::OnEach(databases_, [&](storage::Database& database) {
        const auto asked = database.Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct user from approval_operation where status=0");
        });
        for (const std::string& user : asked)
            if (!users_.GetUser(user)) ForgetUser(database, user);
    });
}

void Approvals::ForgetUser(const std::string& name) {
    accounts::OnEach(databases_, [&](storage::Database& database) { ForgetUser(database, name); });
}

// What was asked stays with its run.
void Approvals::ForgetUser(storage::Database& database, const std::string& name) {
    // Collected first, and then each approval gets its own write, so one run at a time is
    // signalled.
    const auto approvals = database.Read([&](storage::Connection& connection) {
        return connection.Select<Approval>(
            "where id in (select approval_id from approval_operation where user=? and status=0)", name);
    });
    for (const Approval& approval : approvals) {
        const auto withdraw = [&](storage::Connection& connection) {
            // The result doesn't matter here: the vote is withdrawn even if the run has ended.
            runs_.Signal(connection, AskerOf(approval));
            // Only a pending vote is withdrawn, so an answer given before the account was deleted
            // still counts. The approval itself isn't closed here, since under "Any" another
            // person may still decide it.
            connection.Update<ApprovalOperation>("status=? where approval_id=? and user=? and status=?", kCancelled,
                                                 approval.id, name, kPending);
        };
        database.Write(withdraw, runs::kRunIsolation);
    }
    // Hides the votes from whoever gets the same name later, because searches for a person's own
    // votes skip marked ones. It covers votes of any state.
    database.Write([&](storage::Connection& connection) {
        connection.Execute("update approval_operation set user_is_gone=1 where user=? and user_is_gone=0", name);
    });
    accounts::ReplaceAsker(databases_, database, "approval", "workflow_user", name);
}

// Votes go before approvals, because they are found through the approvals' ids. It works on the
// caller's connection, and the votes are removed for one approval at a time.
void Approvals::ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) {
    const std::string of_runs = "where execution_uid " + runs::In(uids.size());
    for (const std::int64_t id :
         runs::Numbers(connection, "select id from approval", {of_runs, {uids.begin(), uids.end()}}))
        connection.Delete<ApprovalOperation>("where approval_id=?", id);
    connection.Change("delete from approval " + of_runs, uids);
}

}  // namespace workspace
