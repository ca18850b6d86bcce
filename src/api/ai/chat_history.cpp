/*
 * Answers one route with the stored conversations of a node in a workflow. The handler picks one
 * of two lookups by the ids that the request holds, both within the caller's project, and returns
 * the rows with their number.
 */
#include "api/ai/chat_history.h"

#include "ai/history/chat_history.h"
#include "api/frame/routes.h"

namespace api {
namespace {

struct ChatHistoryRequest {
    std::int64_t workflowId = 0;
    std::string executionUid;
    std::string appInstId;
    std::string userId;
    std::string sessionId;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
BOOST_DESCRIBE_STRUCT(ChatHistoryRequest, (), (workflowId, executionUid, appInstId, userId, sessionId, limit, offset))

struct ChatHistoryResponse {
    std::int64_t total = 0;  // in this answer
    std::vector<ai::LLMChatHistory> list;
};
BOOST_DESCRIBE_STRUCT(ChatHistoryResponse, (), (total, list))

}  // namespace

void ChatHistoryApi::Register(Routes& routes) {
    // Members who may only read don't see others' conversations: prompts may hold secrets.
    routes.Post("/workflow/chat_history", {Right::Write, Body::FormOrJson},
                [this](const Caller& caller, const ChatHistoryRequest& request) {
                    if (request.appInstId.empty())
                        base::ThrowInvalid("Parameter：appInstId, error reason：it is required");
                    // Without a workflow, or with a run or a session named, the request is for a
                    // conversation; otherwise for the app's whole list. Workflow 7 with just an
                    // appInstId gives the list; adding sessionId "s1" gives the conversation. A
                    // userId alone doesn't change the choice, and the list isn't narrowed by it.
                    const bool one =
                        request.workflowId <= 0 || !request.executionUid.empty() || !request.sessionId.empty();
                    auto list = one ? history_.GetConversationHistory(caller.project,
                                                                      {.executionUid = request.executionUid,
                                                                       .appInstId = request.appInstId,
                                                                       .userId = request.userId,
                                                                       .sessionId = request.sessionId},
                                                                      request.limit, request.offset)
                                    : history_.ListAppChatHistory(caller.project, request.workflowId, request.appInstId,
                                                                  request.limit, request.offset);
                    // Braces evaluate from left to right, so the size is taken before the list is
                    // moved away. Keep total ahead of list in the struct.
                    return Ok(ChatHistoryResponse{std::ssize(list), std::move(list)});
                });
}

}  // namespace api
