/*
 * Lets people see what they are asked to approve and cast their votes. Listing and submitting go
 * by the calling user, while fetching a single approval goes by the caller's project and needs the
 * right to read. For the list, `Describe` joins each vote with its approval, the run that asks,
 * the votes given so far and the owner note from the project's title. The handlers capture `this`,
 * so the object must live as long as its routes can be called.
 */
#include "api/workspace/approvals.h"

#include <fmt/format.h>

#include "accounts/projects/projects.h"
#include "api/accounts/asking_runs.h"
#include "api/frame/masking.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "workspace/approvals/approvals.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kNotExist;
using workspace::Approval;
using workspace::ApprovalOperation;
using namespace workspace::approval_status;

struct ApprovalList : ListRequest {
    std::string status;   // "todo", "done"
    std::int64_t id = 0;  // of the one vote to show; 0: all of them
};
BOOST_DESCRIBE_STRUCT(ApprovalList, (ListRequest), (status, id))

struct Id {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Id, (), (id))

struct Votes {
    std::vector<std::int64_t> ids;
    // Left out, this stays 0, which is no vote, so the submit route refuses the request instead of
    // taking silence for an answer.
    std::int64_t status = 0;
    std::string comment;
};
BOOST_DESCRIBE_STRUCT(Votes, (), (ids, status, comment))

// What one of those who were asked has answered.
struct GivenVote {
    std::string user;
    std::int64_t status = 0;
    std::string comment;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(GivenVote, (), (user, status, comment, updateAt))

// One vote of the caller, with what it is about.
struct ApprovalOperationDesc {
    std::int64_t id;
    std::int64_t approvalId;
    std::string name;
    std::string users;
    std::string content;
    std::string attr;
    std::int64_t operation;  // the vote's own status
    std::string comment;
    std::string finalStatus;
    base::Time createAt;
    base::Time updateAt;
    std::int64_t status;  // the approval's, which tells more than `finalStatus`
    std::string yesLabel;
    std::string noLabel;
    std::int64_t expireAt;
    std::string workflowUser;  // whose workflow asks
    std::string workflowName;  // "" for the test of one that was never saved
    std::vector<GivenVote> votes;
    std::string disabledOwner;  // as in the project's title
    AskingRun run;

    static constexpr std::string_view kJsonOptional[] = {"votes", "disabledOwner", "run"};
};
BOOST_DESCRIBE_STRUCT(ApprovalOperationDesc, (),
                      (id, approvalId, name, users, content, attr, operation, comment, finalStatus, createAt, updateAt,
                       status, yesLabel, noLabel, expireAt, workflowUser, workflowName, votes, disabledOwner, run))

std::string FinalStatus(std::int64_t status) {
    if (status == kApproved) return "agree";
    if (status == kRejected) return "disagree";
    // Every status but the three named ones reads as "doing", so a caller who must tell the others
    // apart needs the number in `status`.
    return status == kTimedOut ? "timeout" : "doing";
}

ApprovalOperationDesc Describe(const ApprovalOperation& vote, const Approval& approval, AskingRun run,
                               const std::vector<ApprovalOperation>& given, std::string disabled_owner) {
    using std::chrono::floor;
    using std::chrono::seconds;
    // Times are cut to whole seconds, here and below: a vote changed at 12:00:01.9 is shown as
    // 12:00:01.
    std::vector<GivenVote> votes;
    for (const ApprovalOperation& one : given)
        votes.push_back({one.user, one.status, one.comment, floor<seconds>(one.updateAt)});
    // The order matters beyond matching the struct: initializers in braces run from left to right,
    // so `workflowName` is copied out of `run` before `run` itself is moved. Were `run` to come
    // first, the name would be read from an object already moved from.
    return {.id = vote.id,
            .approvalId = vote.approvalId,
            .name = vote.name,
            .users = approval.users,
            .content = approval.content,
            .attr = approval.attr,
            .operation = vote.status,
            .comment = vote.comment,
            .finalStatus = FinalStatus(approval.status),
            .createAt = floor<seconds>(vote.createAt),
            .updateAt = floor<seconds>(vote.updateAt),
            .status = approval.status,
            .yesLabel = vote.yesLabel,
            .noLabel = vote.noLabel,
            .expireAt = approval.expireAt,
            .workflowUser = approval.workflowUser,
            .workflowName = run.workflowName,
            .votes = std::move(votes),
            .disabledOwner = std::move(disabled_owner),
            .run = std::move(run)};
}

}  // namespace

void ApprovalApi::Register(Routes& routes) {
    // People vote in their own name, whatever project is open: no project's key may do so for them.
    routes.Post("/approval/list", [this](const Caller& caller, const ApprovalList& request) {
        accounts::Page<ApprovalOperation> page;
        // With an id, the keyword, status and paging of the request are ignored. If the caller has
        // no vote with that id, `page` keeps no rows and the answer is an empty list, not an
        // error.
        if (request.id == 0)
            page = approvals_.GetApprovalOperationList(caller.user, request.keyword, request.status, request.Limit(),
                                                       request.Offset());
        else if (auto vote = approvals_.GetOwnVote(caller.user, request.id))
            page = {.total = 1, .list = {*std::move(vote)}};
        std::vector<ApprovalOperationDesc> rows;
        // The run and the title are looked up by the vote's own project, not the caller's open
        // one, as one person's votes may come from several projects. Each row makes its own four
        // lookups, so a page of 20 votes makes 80.
        for (const ApprovalOperation& vote : page.list) {
            const Approval approval = approvals_.GetApprovalOf(vote);
            rows.push_back(Describe(vote, approval, runs_.Find(caller, vote.project, vote.executionUid),
                                    approvals_.GetGivenVotes(approval),
                                    projects_.GetTitle(vote.project).disabledOwner));
        }
        return List(page.total, rows);
    });

    routes.Get("/approval/get/:id", Right::Read, [this](const Caller& caller, const Id& request) {
        // The search is given the caller's project, and finding nothing is answered with
        // `kNotExist`.
        auto approval = approvals_.GetApprovalDetail(caller.project, request.id);
        if (!approval) throw base::Error(kNotExist);
        // Both may hold variables' values, which are for those who write workflows, and for those who decide.
        if (!caller.MayWrite() && !approvals_.IsAsked(*approval, caller.user))
            for (std::string* text : {&approval->name, &approval->content}) Mask(*text);
        return Ok(*approval);
    });

    routes.Post("/approval/submit", [this](const Caller& caller, const Votes& request) {
        // Both checks stand before the loop, so a request without ids or with a wrong status
        // submits no vote at all.
        if (request.ids.empty()) throw base::Error(kInvalidParams, "Ids is required");
        if (request.status != kApproved && request.status != kRejected)
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "a vote is 1 or -1");
        // Votes are submitted one by one, and the first failure ends the loop. With ids 4, 5 and
        // 6, if 5 fails, the vote on 4 has already been submitted, 6 is not tried, and the message
        // begins with "[5]" to show how far it got.
        for (const std::int64_t id : request.ids) {
            try {
                approvals_.SubmitApproval(id, caller.user, request.status, request.comment);
            } catch (const base::Error& error) {
                // Whatever code the error had, the caller gets `kInternal`; the original reason
                // and cause travel along. Exceptions that are not a `base::Error` pass through
                // unchanged.
                throw base::Failure(kInternal, fmt::format("[{}] submit error:{}", id, error.what()),
                                    base::WholeReasonOf(error), error.Cause());
            }
        }
        return Ok();
    });
}

}  // namespace api
