#include "nodes/ai/memory.h"

#include <fmt/format.h>

#include "ai/bundle.h"
#include "ai/history/memory_compression.h"
#include "base/crypto/crypto.h"
#include "config/catalogues.h"

namespace nodes {
namespace {

constexpr std::int64_t kUsualMinutes = 60;

// The local date as a number: 20260302.
std::int64_t Today() {
    const std::string text = base::TimeText(base::Now());
    std::int64_t number = 0;
    for (const char c : text.substr(0, text.find(' ')))
        if (c != '-') number = number * 10 + (c - '0');
    return number;
}

}  // namespace

Memory::Memory(ai::Bundle& ai, const config::Catalogues& catalogues, const engine::Settings& settings,
               ai::Conversation conversation, std::string language)
    : ai_(ai),
      catalogues_(catalogues),
      conversation_(std::move(conversation)),
      language_(std::move(language)),
      is_kept_(settings.Flag("enable_conversion_history")),
      sums_up_(settings.Flag("enable_memory_compression")),
      max_rows_(settings.Integer("chat_history_rounds")),
      minutes_(settings.Integer("chat_history_time") == 0 ? kUsualMinutes : settings.Integer("chat_history_time")) {}

std::vector<ai::LLMChatHistory> Memory::Read(const ai::Request& model) const {
    if (!is_kept_) return {};
    if (!sums_up_)
        return ai_.chatHistory.GetLlmChatHistoryList(conversation_, max_rows_, std::chrono::minutes(minutes_));
    auto active = ai_.chatHistory.GetActiveLLMChatHistory(conversation_);
    if (ai::CompressMemory(ai_.chatHistory, ai_.completions, conversation_, active, model))
        active = ai_.chatHistory.GetActiveLLMChatHistory(conversation_);
    return active;
}

std::vector<ai::Message> Memory::Recall(const ai::Request& model) {
    const std::vector<ai::LLMChatHistory> rows = Read(model);
    session_ = rows.empty() ? base::UUID() : rows.front().sessionId;
    std::vector<ai::Message> messages;
    for (const ai::LLMChatHistory& row : rows) {
        if (!row.isSummary) {
            messages.push_back({row.role, row.content});
            continue;
        }
        messages.push_back(
            {"user", fmt::format("<conversation_summary>\n{}\n</conversation_summary>\n\n{}", row.content,
                                 catalogues_.Text(language_, "llm_memory_summary_context"))});
        messages.push_back({"assistant", std::string(catalogues_.Text(language_, "llm_memory_summary_ack"))});
    }
    return messages;
}

void Memory::Add(ai::LLMChatHistory row) const {
    row.project = conversation_.project;
    row.workflowId = conversation_.workflowId;
    row.appInstId = conversation_.appInstId;
    row.userId = conversation_.userId;
    row.botType = conversation_.botType;
    row.msgType = "text";
    row.date = Today();
    row.sessionId = session_;
    ai_.chatHistory.AddLLMChatHistory(std::move(row));
}

}  // namespace nodes
