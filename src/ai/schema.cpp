#include "ai/schema.h"

#include "ai/history/llm_chat_history.h"

namespace ai {

storage::Layout LLMChatHistory::Table() {
    return {.table = "llm_chat_history",
            .lengths = {{"project", 100},
                        {"execution_uid", 32},
                        {"sub_execution_uid", 32},
                        {"session_id", 100},
                        {"user_id", 254},
                        {"msg_type", 32},
                        {"app_inst_id", 100},
                        {"role", 32},
                        {"bot_type", 32}},
            .indexes = {{"llm_chat_history_conversation", {"workflow_id", "app_inst_id", "user_id", "bot_type"}},
                        {"llm_chat_history_run", {"project", "execution_uid"}}}};
}

std::vector<storage::Table> Tables() { return {storage::TableOf<LLMChatHistory>()}; }

}  // namespace ai
