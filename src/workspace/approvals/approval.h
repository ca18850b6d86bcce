#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace workspace {

// The state of an approval, and of each vote on it.
namespace approval_status {
inline constexpr std::int64_t kPending = 0;
inline constexpr std::int64_t kApproved = 1;
inline constexpr std::int64_t kRejected = -1;
inline constexpr std::int64_t kNotNeeded = -98;  // of a vote: others have decided without it
inline constexpr std::int64_t kTimedOut = -99;
inline constexpr std::int64_t kCancelled = -100;
}  // namespace approval_status

// What a run asks people to decide: one for each node instance that waits for them.
struct Approval {
    std::int64_t id = 0;
    std::int64_t credId = 0;  // of the chat platform that carries the buttons; 0: none
    std::int64_t workflowId = -1;
    std::string project;
    std::string workflowUser;
    std::string executionUid;
    std::string appInstId;
    std::int64_t index = 0;
    std::string name;
    std::string content;
    std::string users;  // joined by ","
    std::string attr;   // the rule: "Any" or "All"
    std::int64_t status = approval_status::kPending;
    std::string template_;
    std::string startAt;  // "2026-03-02 09:05:07", local
    std::string endAt;
    std::string executeIp;
    std::int64_t timeout = 0;   // in seconds; 0: none
    std::int64_t expireAt = 0;  // in seconds since 1970
    bool isTimeout = false;     // nobody decided in time
    base::Time createAt;
    base::Time updateAt;
    std::int64_t loopIndex = 0;

    static constexpr std::string_view kJsonOptional[] = {"id"};  // it has none until it is stored
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Approval, (),
                      (id, credId, workflowId, project, workflowUser, executionUid, appInstId, index, name, content,
                       users, attr, status, template_, startAt, endAt, executeIp, timeout, expireAt, isTimeout,
                       createAt, updateAt, loopIndex))

// One approver's vote. While it is pending, it is a task of theirs.
struct ApprovalOperation {
    std::int64_t id = 0;
    std::string executionUid;
    std::int64_t approvalId = 0;
    std::string user;
    std::string project;
    std::string name;
    std::string yesLabel;
    std::string noLabel;
    std::string comment;
    std::int64_t status = approval_status::kPending;
    base::Time createAt;
    base::Time updateAt;
    std::string telegramId;   // where a bot still has to ask for it; "": nowhere
    bool userIsGone = false;  // the account was deleted, so nobody finds the vote under the name

    static constexpr std::string_view kJsonOptional[] = {"telegramId", "userIsGone"};
    static constexpr json::KeyName kJsonNames[] = {{"executionUid", "ExecutionUid"}, {"project", "Project"}};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ApprovalOperation, (),
                      (id, executionUid, approvalId, user, project, name, yesLabel, noLabel, comment, status, createAt,
                       updateAt, telegramId, userIsGone))

// The output of the node that asks.
struct RespData {
    Approval approval;
    std::vector<ApprovalOperation> operationList;
};
BOOST_DESCRIBE_STRUCT(RespData, (), (approval, operationList))

}  // namespace workspace
