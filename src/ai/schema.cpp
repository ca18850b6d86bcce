#include "ai/schema.h"

#include "ai/history/llm_chat_history.h"
#include "ai/knowledge/knowledge.h"
#include "ai/models/llm_provider.h"
#include "ai/search/web_search_rows.h"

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
            .indexes = {
                {"llm_chat_history_session_id", {"session_id", "is_session_finish"}},
                {"llm_chat_history_conversation", {"workflow_id", "app_inst_id", "user_id", "bot_type", "summarized"}},
                {"llm_chat_history_recent",
                 {"workflow_id", "app_inst_id", "user_id", "bot_type", "is_session_finish", "create_at"}},
                {"llm_chat_history_person", {"user_id", "bot_type", "create_at"}},
                {"llm_chat_history_run", {"execution_uid", "project", "workflow_id", "app_inst_id"}}}};
}

storage::Layout LLMProvider::Table() {
    return {.table = "llm_provider",
            .lengths = {{"project", 100},
                        {"provider", 50},
                        {"default_model", 200},
                        {"vision_model", 200},
                        {"fast_model", 200}},
            .indexes = {storage::Unique("llm_provider_project", {"project", "provider"})}};
}

storage::Layout Knowledge::Table() {
    return {.table = "knowledge",
            .lengths = {{"user", 100}, {"project", 100}, {"collection_name", 500}, {"file_id", 32}, {"db", 100}},
            .indexed = {"project"}};
}

storage::Layout WebSearchSetting::Table() {
    return {.table = "web_search_setting",
            .lengths = {{"project", 100}, {"provider", 50}},
            .indexes = {storage::Unique("web_search_setting_project", {"project"})}};
}

storage::Layout WebSearchUsage::Table() {
    return {.table = "web_search_usage",
            .lengths = {{"project", 100}, {"provider", 50}, {"date", 10}},
            .indexes = {storage::Unique("web_search_usage_day", {"project", "provider", "date"})}};
}

std::vector<storage::Table> Tables() {
    return {storage::TableOf<Knowledge>(), storage::TableOf<LLMChatHistory>(), storage::TableOf<LLMProvider>(),
            storage::TableOf<WebSearchSetting>(), storage::TableOf<WebSearchUsage>()};
}

}  // namespace ai
