#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace ai {

// Ends the `botType` of what was said in tests, which only tests remember.
inline constexpr std::string_view kTestMark = " (test)";
inline constexpr const char* kQuestion = "question";
// So long a question waits for its answer.
inline constexpr std::chrono::hours kAnswerTime{24};

// What was said in a conversation with a language model. The node of a workflow, a person and the platform on which
// they talk make a conversation; it consists of sessions, each of which ends with a row that says so.
struct LLMChatHistory {
    std::int64_t id = 0;
    std::string project;
    std::string executionUid;
    std::string subExecutionUid;
    std::int64_t workflowId = 0;
    std::string sessionId;
    std::string userId;
    std::string msgType;    // "text" for example; "summary" of a summary, kQuestion of what the person has to answer
    std::int64_t date = 0;  // of the day, as who wrote the row counts it
    std::string appInstId;
    std::string role;  // "system", "user" or "assistant"
    std::string content;
    bool isSessionFinish = false;
    bool isApprovalOp = false;
    std::string log;
    std::string botType;
    base::Time createAt;
    std::int64_t cost = 0;  // in milliseconds
    int isSummary = 0;
    int summarized = 0;  // a later summary stands for it

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(LLMChatHistory, (),
                      (id, project, executionUid, subExecutionUid, workflowId, sessionId, userId, msgType, date,
                       appInstId, role, content, isSessionFinish, isApprovalOp, log, botType, createAt, cost, isSummary,
                       summarized))

}  // namespace ai
