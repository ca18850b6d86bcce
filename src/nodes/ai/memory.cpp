#include "nodes/ai/memory.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/languages.h"
#include "agents/hosts/bot_chat.h"
#include "ai/bundle.h"
#include "ai/models/window.h"
#include "base/crypto/crypto.h"
#include "config/catalogues.h"
#include "runs/live/run.h"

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

using Rows = std::vector<ai::LLMChatHistory>;

// The results of tools are a user's words, too, and name their tool in the log.
bool IsQuestion(const ai::LLMChatHistory& row) { return row.role == "user" && row.log.empty(); }

// Earlier versions kept each prompt in the log of its answer.
bool IsFromTool(const ai::LLMChatHistory& row) { return row.role == "user" && !row.log.empty(); }

// Whoever gets no answer asks again, and so does a retry. The model reads such a question once, but all of an attempt
// in which it has used a tool: else it would order the same again.
void ForgetFailures(Rows& rows, const std::string& question, const std::string& run) {
    // Back to the last answer, behind which no tool was used. Some models say theirs beside a tool: to another run,
    // words count as an answer.
    for (auto end = rows.end(); end != rows.begin() && std::prev(end)->role == "user";) {
        const auto asked = std::find_if(std::reverse_iterator(end), rows.rend(), IsQuestion);
        if (asked == rows.rend()) return;
        const auto begin = std::prev(asked.base());
        const bool is_same_run = !run.empty() && begin->executionUid == run;  // rows of deleted runs name none
        const bool has_failed =
            is_same_run || std::ranges::find(begin, end, "assistant", &ai::LLMChatHistory::role) == end;
        const bool is_gone = has_failed && begin->content == question && std::none_of(begin, end, IsFromTool);
        end = is_gone ? rows.erase(begin, end) : begin;
    }
}

// Where no answer follows on the results of tools, nothing else tells the model whose they are.
void ExplainUnanswered(Rows& rows) {
    bool is_unanswered = false;
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
        if (row == rows.rbegin() || IsQuestion(*std::prev(row))) is_unanswered = IsFromTool(*row);
        if (!is_unanswered || !IsFromTool(*row)) continue;
        const auto used = json::To<UsedTool>(json::Parse(row->log));
        row->content = fmt::format(
            "[You called the tool {} {}, and were cut off before you could answer. What it did stays done.]\n{}",
            used.tool, used.arguments, row->content);
    }
}

// A question that fills the window alone can't be sent again. Unless there is an answer, nothing refers to it.
void ForgetUnreadable(Rows& rows) {
    const std::int64_t room = ai::Window().Room();
    for (auto row = rows.begin(); row != rows.end();) {
        const auto next = std::next(row);
        const bool has_answer = next != rows.end() && !next->isSummary && !IsQuestion(*next);
        row = IsQuestion(*row) && !has_answer && ai::TokensOf(row->content) >= room ? rows.erase(row) : next;
    }
}

}  // namespace

Memory::Memory(const Services& services, const runs::Run& run, const std::string& node,
               const engine::Settings& settings, std::string user, std::string place)
    : services_(services),
      run_(run),
      execution_uid_(run.Uid()),
      language_(services.languages.GetLanguage(run.Record().user)),
      settings_(settings),
      conversation_{run.Record().project, run.Record().workflowId, node, std::move(user), std::move(place)},
      may_ask_(settings_.isKept) {
    const std::string_view mark = run.IsTest() ? ai::kTestMark : "";
    conversation_.botType += mark;
    if (!services.chats) return;
    auto key = services.chats->ConversationOf(run);
    if (!key) return;
    conversation_.userId = std::move(key->person);
    conversation_.botType = std::move(key->platform) + std::string(mark);
    // The answer would begin a live run.
    may_ask_ = key->isDirect && !run.IsTest();
}

std::optional<std::string> Memory::AnswerToNoWords() const {
    return services_.chats ? services_.chats->AnswerToNoWords(run_) : std::nullopt;
}

std::vector<ai::LLMChatHistory> Memory::Stored() const {
    ai::ChatHistory& history = services_.ai.chatHistory;
    if (!settings_.isKept) {
        Rows rows = may_ask_ ? history.GetOpenQuestion(conversation_) : Rows();
        return rows.empty() ? history.GetUnanswered(conversation_, may_ask_ ? "" : execution_uid_) : rows;
    }
    if (!settings_.sumsUp) return history.GetLlmChatHistoryList(conversation_, settings_.maxRows, settings_.age);
    return history.GetActiveLLMChatHistory(conversation_);
}

std::vector<ai::LLMChatHistory> Memory::Read(const std::string& question) {
    Rows rows;
    for (ai::LLMChatHistory& row : Stored()) {
        if (IsQuestion(row)) ForgetFailures(rows, row.content, row.executionUid);
        rows.push_back(std::move(row));
    }
    session_ = rows.empty() ? base::UUID() : rows.front().sessionId;
    ForgetFailures(rows, question, execution_uid_);
    ForgetUnreadable(rows);
    // A summary was stored behind the newest rows of its time, but what it sums up was said before them.
    std::ranges::stable_partition(rows, [](const ai::LLMChatHistory& row) { return row.isSummary; });
    ExplainUnanswered(rows);  // also to who sums them up
    return rows;
}

std::vector<ai::Message> Memory::Recall(const ai::Summarizer& summarizer, ai::Message question, std::int64_t reserved) {
    Rows rows = Read(question.content);
    // No summary helps a question that fills the window alone.
    const std::int64_t room = ai::Window().Room() - TokensOf(question);
    if (settings_.isKept && settings_.sumsUp && room > 0 &&
        ai::CompressMemory(services_.ai.chatHistory, summarizer, conversation_, rows,
                           std::max<std::int64_t>(room - reserved, 0)))
        rows = Read(question.content);
    std::vector<ai::Message> messages;
    for (const ai::LLMChatHistory& row : rows) {
        if (!row.isSummary) {
            messages.push_back({row.role, row.content});
            continue;
        }
        messages.push_back(
            {.role = "user",
             .content = fmt::format("<conversation_summary>\n{}\n</conversation_summary>\n\n{}", row.content,
                                    services_.catalogues.Text(language_, "llm_memory_summary_context")),
             .isSummary = true});
        messages.push_back({.role = "assistant",
                            .content = std::string(services_.catalogues.Text(language_, "llm_memory_summary_ack")),
                            .isSummary = true});
    }
    messages.push_back(std::move(question));
    return messages;
}

std::int64_t Memory::Add(ai::LLMChatHistory row) const {
    row.project = conversation_.project;
    row.workflowId = conversation_.workflowId;
    row.appInstId = conversation_.appInstId;
    row.userId = conversation_.userId;
    row.botType = conversation_.botType;
    row.executionUid = execution_uid_;
    if (row.msgType.empty()) row.msgType = "text";
    row.date = Today();
    row.sessionId = session_;
    return services_.ai.chatHistory.AddLLMChatHistory(std::move(row));
}

std::int64_t Memory::Ask(std::string question) const {
    ai::ChatHistory& history = services_.ai.chatHistory;
    // A crash may have cut off the step that has asked it.
    if (const auto open = history.GetOpenQuestion(conversation_);
        !open.empty() && open.back().executionUid == execution_uid_ && open.back().content == question)
        return open.back().id;
    // Whoever has ended the session meanwhile won't answer.
    const bool is_over = settings_.isKept && history.HasEnded(conversation_, session_);
    return Add({.msgType = is_over ? "text" : ai::kQuestion, .role = "assistant", .content = std::move(question)});
}

void Memory::Withdraw(std::int64_t question) const {
    services_.ai.chatHistory.DeleteLLMChatHistory(conversation_.project, question);
}

}  // namespace nodes
