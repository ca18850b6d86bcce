#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "ai/history/llm_chat_history.h"
#include "storage/database.h"

namespace ai {

// Who talks with which node of a workflow, and where.
struct Conversation {
    std::string project;
    std::int64_t workflowId = 0;
    std::string appInstId;
    std::string userId;
    std::string botType;
};

// The conversations that nodes and bots have had with language models. All lists begin with the oldest row.
class ChatHistory {
public:
    explicit ChatHistory(storage::Databases& databases) : databases_(databases) {}

    std::int64_t AddLLMChatHistory(LLMChatHistory row);
    void DeleteLLMChatHistory(const std::string& project, std::int64_t id);
    // Leaves only the person's own words and what tools have done of what was said in a run: no answer has reached him.
    void ForgetAnswers(const std::string& project, const std::string& execution_uid);

    // The session that is going on: its newest rows up to `limit` (0: all) that are no older than `age`. Those of a run
    // without an answer don't count. What a run adds to a session that was ended meanwhile belongs to that one.
    std::vector<LLMChatHistory> GetLlmChatHistoryList(const Conversation& conversation, std::int64_t limit,
                                                      std::chrono::minutes age);
    // The same without limits, where summaries stand for what they sum up.
    std::vector<LLMChatHistory> GetActiveLLMChatHistory(const Conversation& conversation);
    // Puts a summary in the place of the rows up to `last_id`. False when another caller was faster.
    bool AddLLMChatSummary(const Conversation& conversation, const std::string& session_id, const std::string& summary,
                           std::int64_t last_id);
    // What follows belongs to a new session.
    void SetEndSession(const Conversation& conversation);
    bool HasEnded(const Conversation& conversation, const std::string& session_id);
    // Those that this person has had there with nodes of the project's workflows.
    std::vector<Conversation> ConversationsOf(const std::string& project, const std::string& user_id,
                                              const std::string& bot_type);

    // What was said up to a question (kQuestion) that nobody has answered yet, for nodes that remember nothing else.
    std::vector<LLMChatHistory> GetOpenQuestion(const Conversation& conversation);
    // The same up to a person's question that got no answer, if tools were used for it. With a run, only what was said
    // in that one counts, whoever has asked.
    std::vector<LLMChatHistory> GetUnanswered(const Conversation& conversation, const std::string& execution_uid);
    // The questions of all nodes there that this person hasn't answered yet, the newest first.
    std::vector<LLMChatHistory> GetOpenQuestions(const std::string& project, const std::string& user_id,
                                                 const std::string& bot_type);

    // Of all who talk with a node; a page of them counts from the newest.
    std::vector<LLMChatHistory> ListAppChatHistory(const std::string& project, std::int64_t workflow_id,
                                                   const std::string& app_inst_id, std::int64_t limit,
                                                   std::int64_t offset);
    // The session of the newest row that fits; an empty text fits any.
    struct Wanted {
        std::string executionUid, appInstId, userId, sessionId;
    };
    std::vector<LLMChatHistory> GetConversationHistory(const std::string& project, const Wanted& wanted,
                                                       std::int64_t limit, std::int64_t offset);

private:
    storage::Databases& databases_;
};

}  // namespace ai
