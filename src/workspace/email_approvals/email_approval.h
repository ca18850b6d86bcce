#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workspace {

// What a run asks people by mail to decide: one for each node instance that waits for them.
struct EmailApproval {
    // Of an approval, and of each vote on it.
    static constexpr std::int64_t kOpen = 0;
    static constexpr std::int64_t kApproved = 1;
    static constexpr std::int64_t kRejected = -1;
    static constexpr std::int64_t kEnded = 99;  // without a decision: too late, stopped or failed

    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::string executionUid;
    std::string approvalId;  // 32 hexadecimal digits, which only the mails tell
    std::string title;
    std::string content;
    std::string members;    // who decide: addresses, joined by ","
    std::string followers;  // who are only informed
    std::string type;       // the rule: "any", "and" or "or"
    std::string trueText;
    std::string falseText;
    std::int64_t status = kOpen;
    std::string startAt;  // "2026-03-02 09:05:07"
    std::string endAt;
    // With the run's uid, the node instance that waits.
    std::string project;
    std::string nodeId;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    bool isSent = false;  // all mails are out
    std::string lang;     // of the mails and pages

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(EmailApproval, (),
                      (id, workflowId, executionUid, approvalId, title, content, members, followers, type, trueText,
                       falseText, status, startAt, endAt, project, nodeId, index, loopIndex, isSent, lang))

// One member's vote. The links in the member's mail carry its id.
struct EmailApprovalOperation {
    std::int64_t id = 0;
    std::string approvalId;
    std::string user;  // the member's address
    std::string comment;
    std::int64_t status = EmailApproval::kOpen;
    base::Time createAt;
    base::Time updateAt;
    bool isSent = false;  // the mail is out

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(EmailApprovalOperation, (), (id, approvalId, user, comment, status, createAt, updateAt, isSent))

}  // namespace workspace
