/*
 * Shortens a conversation that has outgrown its token limit. CompressMemory splits the rows into
 * an older head and a newest part that stays, has the model merge the head with the summary it
 * already contains, and lets ChatHistory put the result in the place of the head. The rows are
 * only read here; nothing is stored until a usable summary exists, so a failed request leaves the
 * conversation as it was.
 */
#include "ai/history/memory_compression.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "ai/models/model_error.h"
#include "ai/models/window.h"
#include "base/log/log.h"
#include "base/text/fair_share.h"
#include "base/text/values.h"

namespace ai {
namespace {

constexpr std::size_t kMaxKept = 12;
constexpr std::size_t kMinBytes = 4000;  // of a conversation: a summary of less is worth nothing

constexpr std::string_view kTask =
    "You are a conversation memory compression assistant. Your task is to compress conversation history into a "
    "structured summary for the AI assistant to reference in subsequent interactions.\n\n"
    "Compression rules:\n"
    "1. Preserve the user's core intent and goals\n"
    "2. Preserve key decisions and operation results (success/failure with key identifiers)\n"
    "3. Preserve important entity information (names, IDs, configuration parameters, etc.)\n"
    "4. Omit repetitive clarification dialogues, keep only the final conclusion\n"
    "5. Omit intermediate reasoning, keep only conclusions\n"
    "6. Use the same language as the user's conversation";
constexpr std::string_view kForm =
    "## Goals\n[What the user wants to achieve]\n\n"
    "## Completed Actions\n- [Action]: [Brief result]\n\n"
    "## Key Information\n- [Important entities/configurations/constraints to remember]\n\n"
    "## Current State\n[Where the conversation is at]";

// Earlier summaries are left out because Question passes the latest one on its own; system rows
// are no part of the talk.
bool IsSaid(const LLMChatHistory& row) { return !row.isSummary && (row.role == "user" || row.role == "assistant"); }

std::int64_t TokensIn(const std::vector<LLMChatHistory>& rows) {
    std::int64_t tokens = 0;
    for (const LLMChatHistory& row : rows) tokens += TokensOf(row.content);
    return tokens;
}

// How many of the newest rows stay. They leave as much room again, or each question would cost a summary.
std::size_t KeptOf(const std::vector<LLMChatHistory>& rows, std::int64_t max) {
    std::size_t kept = 0;
    // Goes back from the newest row and stops before the one that would exceed half of `max`. With
    // max 1000 and newest rows of 200, 250 and 100 tokens, the sums are 200, 450 and 550, so two
    // stay. If the newest alone is over 500, none does.
    for (std::int64_t tokens = 0; kept < std::min(kMaxKept, rows.size()); ++kept)
        if ((tokens += TokensOf(rows[rows.size() - 1 - kept].content)) > max / 2) break;
    return kept;
}

// What people and the model have said, in about `max` bytes.
std::string TextOf(std::span<const LLMChatHistory> rows, std::size_t max) {
    std::vector<std::size_t> sizes;
    for (const LLMChatHistory& row : rows)
        if (IsSaid(row)) sizes.push_back(row.content.size());
    // The sizes cover the contents only; labels and line breaks come on top, so `max` is not a
    // strict bound.
    const std::size_t share = base::FairShare(std::move(sizes), max);
    std::string text;
    for (const LLMChatHistory& row : rows) {
        if (!IsSaid(row)) continue;
        if (!text.empty()) text += '\n';
        text += (row.role == "user" ? "User: " : "Assistant: ") + base::BothEnds(row.content, share);
    }
    return text;
}

std::string Question(const std::string& summary, const std::string& text) {
    if (summary.empty())
        return fmt::format(
            "Compress the following conversation history into a structured summary.\n\n"
            "[Conversation Content]\n{}\n\nOutput the summary in the following format:\n\n{}",
            text, kForm);
    return fmt::format(
        "Based on the existing summary and new conversation content, generate an updated merged "
        "summary.\n\n[Existing Summary]\n{}\n\n[New Conversation Content]\n{}\n\n"
        "Output the updated summary in the following format:\n\n{}",
        summary, text, kForm);
}

// The provider has the last word on how much its model can read.
std::string Summarize(const Summarizer& summarizer, const std::string& summary, std::span<const LLMChatHistory> rows,
                      std::size_t max_bytes) {
    try {
        const std::string question = Question(summary, TextOf(rows, max_bytes));
        const std::string answer(base::Trim(summarizer({{"system", std::string(kTask)}, {"user", question}}).text));
        // An empty summary would otherwise take the place of the rows, and what they said would be
        // lost to the model.
        if (answer.empty()) base::ThrowInternal("empty summary from LLM");
        return answer;
    } catch (const ModelError& error) {
        // Only a question that was too long is tried again, with half the text from the rows; the
        // summary isn't cut. From 10000 bytes the attempts are 10000, 5000 and 2500, and the last
        // failure is passed on since 2500 is below kMinBytes.
        if (!error.IsTooLong() || max_bytes < kMinBytes) throw;
    }
    return Summarize(summarizer, summary, rows, max_bytes / 2);
}

}  // namespace

bool CompressMemory(ChatHistory& history, const Summarizer& summarizer, const Conversation& conversation,
                    const std::vector<LLMChatHistory>& active, std::int64_t max) {
    const std::int64_t tokens = TokensIn(active);
    if (tokens <= max) return false;
    const std::string name =
        fmt::format("[memory_compress] workflow={} appInst={}", conversation.workflowId, conversation.appInstId);
    base::log::Info("{} tokens={} threshold={}, triggering compression", name, tokens, max);

    const std::span head(active.data(), active.size() - KeptOf(active, max));
    // Rows come oldest first, so the newest summary in the head wins. It need not be the first
    // row, since a summary is stored after the rows that were kept.
    std::string summary;
    for (const LLMChatHistory& row : head)
        if (row.isSummary) summary = row.content;
    // A head of nothing but summaries has nothing new to sum up. This also holds for an empty
    // head, so head.back() below has a row to take.
    if (std::ranges::all_of(head, &LLMChatHistory::isSummary)) return false;

    // Declared outside the try block so that the warning can name the step that failed.
    std::string_view step = "generate summary";
    try {
        // Existing summary and new text share the window. Without the lower bound of 0, a summary
        // larger than the room would give a negative number, which the cast turns into a huge
        // size.
        const std::int64_t room = std::max<std::int64_t>(Window().Room() - TokensOf(summary), 0);
        summary = Summarize(summarizer, summary, head, static_cast<std::size_t>(room) * kBytesPerToken);
        step = "add summary message";
        // The id of the last row in the head is the border: newer rows stay as they are. On false
        // another caller has already replaced these rows, and this summary is dropped.
        if (!history.AddLLMChatSummary(conversation, active.front().sessionId, summary, head.back().id)) return false;
    } catch (const base::Error& error) {
        base::log::Warning("{} {} failed: {}", name, step, error.what());
        return false;
    }
    // The count takes in the whole head, with system rows and earlier summaries.
    base::log::Info("{} compressed {} messages into summary", name, head.size());
    return true;
}

}  // namespace ai
