#include <fmt/format.h>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "accounts/languages.h"
#include "ai/history/memory_compression.h"
#include "base/crypto.h"
#include "config/catalogues.h"
#include "nodes/ai/model_app.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// The local date as a number: 20260302.
std::int64_t Today() {
    const std::string text = base::TimeText(base::Now());
    std::int64_t number = 0;
    for (const char c : text.substr(0, text.find(' ')))
        if (c != '-') number = number * 10 + (c - '0');
    return number;
}

// Asks a language model, which may remember what the run's user and this node have said before.
class Llm final : public ModelApp {
public:
    Llm(const engine::NodeSetup& setup, accounts::Accounts& accounts, const config::Catalogues& catalogues,
        ai::Bundle& ai)
        : ModelApp(setup, ai),
          accounts_(accounts),
          catalogues_(catalogues),
          credential_(accounts.credentials.Need<accounts::LLMApiKey>(Execution().Record().project, "llm-apikey",
                                                                     Settings().Integer("cred"), App().name)),
          input_(Settings().Trimmed("input")),
          conversation_{.project = Execution().Record().project,
                        .workflowId = Execution().Record().workflowId,
                        .appInstId = App().instId,
                        .userId = Execution().Record().user,
                        .botType = credential_.product} {}

    engine::Outcome Run() override {
        const std::vector<ai::LLMChatHistory> history = GetChatHistory();
        ai::Request request = Model();
        request.thinking = Settings().Flag("enable_thinking");
        request.messages = Messages(history);
        const std::string session = history.empty() ? base::UUID() : history.front().sessionId;
        Store("user", input_, session);
        engine::Outcome outcome = Ask(request);
        if (outcome.kind != engine::Outcome::Kind::Done) return outcome;
        try {
            Store("assistant", std::string(outcome.output.at("content").as_string()), session);
        } catch (const base::Error& error) {
            return Fail(error.what(), base::ReasonOf(error), std::move(outcome.output));
        }
        return outcome;
    }

private:
    static constexpr std::int64_t kUsualMinutes = 60;

    ai::Request Model() const {
        return {.project = conversation_.project,
                .provider = credential_.product,
                .model = Settings().Text("model"),
                .apiKey = credential_.apiKey,
                .temperature = credential_.temperature,
                .stop = StopToken()};
    }

    std::vector<ai::LLMChatHistory> GetChatHistory() {
        if (!Settings().Flag("enable_conversion_history")) return {};
        if (!Settings().Flag("enable_memory_compression")) {
            const std::int64_t minutes = Settings().Integer("chat_history_time");
            return ai_.chatHistory.GetLlmChatHistoryList(conversation_, Settings().Integer("chat_history_rounds"),
                                                         std::chrono::minutes(minutes == 0 ? kUsualMinutes : minutes));
        }
        auto active = ai_.chatHistory.GetActiveLLMChatHistory(conversation_);
        if (ai::CompressMemory(ai_.chatHistory, ai_.completions, conversation_, active, Model()))
            active = ai_.chatHistory.GetActiveLLMChatHistory(conversation_);
        return active;
    }

    std::vector<ai::Message> Messages(const std::vector<ai::LLMChatHistory>& history) const {
        const std::string language = accounts_.languages.GetLanguage(conversation_.userId);
        std::vector<ai::Message> messages = {{"system", Settings().Text("system_message")}};
        for (const ai::LLMChatHistory& row : history) {
            if (!row.isSummary) {
                messages.push_back({row.role, row.content});
                continue;
            }
            messages.push_back(
                {"user", fmt::format("<conversation_summary>\n{}\n</conversation_summary>\n\n{}", row.content,
                                     catalogues_.Text(language, "llm_memory_summary_context"))});
            messages.push_back({"assistant", std::string(catalogues_.Text(language, "llm_memory_summary_ack"))});
        }
        messages.push_back({"user", input_});
        return messages;
    }

    void Store(const std::string& role, const std::string& content, const std::string& session) {
        ai::LLMChatHistory row;
        row.project = conversation_.project;
        row.executionUid = Execution().Uid();
        row.workflowId = conversation_.workflowId;
        row.appInstId = conversation_.appInstId;
        row.userId = conversation_.userId;
        row.botType = conversation_.botType;
        row.role = role;
        row.content = content;
        row.msgType = "text";
        row.date = Today();
        row.sessionId = session;
        ai_.chatHistory.AddLLMChatHistory(std::move(row));
    }

    accounts::Accounts& accounts_;
    const config::Catalogues& catalogues_;
    const accounts::LLMApiKey credential_;
    const std::string input_;
    const ai::Conversation conversation_;
};

}  // namespace

void AddLlm(engine::Factory& factory, const Services& services) {
    factory.Add<Llm>("llm", services.accounts, services.catalogues, services.ai);
}

}  // namespace nodes
