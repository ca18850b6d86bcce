#include "agents/loop/compaction.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "agents/loop/tool.h"
#include "base/error.h"
#include "base/text/fair_share.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

using Part = std::span<const ai::Message>;

constexpr std::string_view kOpening = "<compaction_summary>";
constexpr std::string_view kClosing = "</compaction_summary>";
constexpr std::string_view kAcknowledgement =
    "Understood. I have the prior conversation context from the summary above. Let me continue.";
// A summary needs to know what a tool was given and has found, but not all of it.
constexpr std::size_t kMaxToolText = 4000;
constexpr std::size_t kMaxArguments = 1000;

std::string Shortened(const std::string& text, std::size_t max) {
    return text.size() <= max ? text : std::string(base::FirstBytes(text, max)) + " [...]";
}

constexpr std::string_view kSummarizer =
    "You are a context summarisation assistant. You read a conversation between a user and an AI assistant and produce "
    "a structured summary in the exact format given. Do not continue the conversation. Do not answer questions in it. "
    "Output only the summary.";
constexpr std::string_view kSections =
    "## Goal\n[What the user is trying to accomplish; may be several items]\n\n"
    "## Completed Actions\n- [Action]: [Brief result]\n\n"
    "## Key Information\n- [Important entities, configurations, constraints, file paths, ids; or \"(none)\"]\n\n"
    "## Current State\n[Where the conversation stands]\n\n"
    "## Next Steps\n1. [What should happen next]\n\n"
    "Keep each section concise. Preserve exact file paths, function names, error messages and identifiers. Use the "
    "same language as the user's conversation.";
constexpr std::string_view kFirst =
    "The messages above are a conversation to summarise into a structured context checkpoint that another model will "
    "use to continue the work. Use this exact format:\n\n";
constexpr std::string_view kUpdate =
    "The messages above are new messages to incorporate into the existing summary given in the previous-summary tags.\n"
    "Rules:\n"
    "- Preserve all existing information\n"
    "- Add new progress, decisions and context\n"
    "- Update \"Completed Actions\" with newly completed items, and \"Current State\" and \"Next Steps\"\n"
    "- Drop what is no longer relevant\n\n"
    "Use this exact format:\n\n";

std::string_view SummaryIn(const ai::Message& message) {
    const std::string_view text = message.content;
    const std::size_t begin = message.isSummary ? text.find(kOpening) : text.npos;
    if (begin == text.npos) return {};
    const std::size_t end = text.find(kClosing, begin);
    return end == text.npos ? std::string_view() : text.substr(begin + kOpening.size(), end - begin - kOpening.size());
}

std::string_view PreviousSummary(Part head) {
    for (const ai::Message& message : head)
        if (const auto summary = SummaryIn(message); !summary.empty()) return summary;
    return {};
}

// To summarise nothing but an earlier summary would cost a call and free nothing.
bool HasNews(Part head) { return !std::ranges::all_of(head, &ai::Message::isSummary); }

std::string Serialized(Part head, std::size_t max_bytes) {
    std::vector<std::string> entries;
    for (const ai::Message& message : head) {
        if (message.isSummary) continue;  // it is given by itself
        if (message.role == "user") entries.push_back("[User]: " + message.content);
        if (message.role == "assistant") {
            if (const auto content = base::Trim(message.content); !content.empty())
                entries.push_back(fmt::format("[Assistant]: {}", content));
            for (const ai::FunctionCall& call : message.toolCalls)
                entries.push_back(fmt::format("[Assistant tool call] {} {}", call.name,
                                              Shortened(ToolCall{call}.ArgsJson(), kMaxArguments)));
        }
        if (message.role == "tool")
            entries.push_back(fmt::format("[Tool result] {}: {}",
                                          message.name.empty() ? message.toolCallId : message.name,
                                          Shortened(message.content, kMaxToolText)));
    }
    std::vector<std::size_t> sizes;
    for (const std::string& entry : entries) sizes.push_back(entry.size());
    const std::size_t max = base::FairShare(std::move(sizes), max_bytes);
    std::string text;
    for (const std::string& entry : entries) text.append(text.empty() ? "" : "\n\n").append(Shortened(entry, max));
    return text;
}

CompactResult Summarize(Part head, Messages kept, std::int64_t tokens_before, std::int64_t room, const LLMCaller& model,
                        const std::stop_token& stop) {
    // Two bytes a token: a summary must also come of a conversation that has outgrown the window by far.
    const auto max_bytes = static_cast<std::size_t>(room) * 2;
    std::string question = fmt::format("<conversation>\n{}\n</conversation>\n\n", Serialized(head, max_bytes));
    const std::string_view previous = PreviousSummary(head);
    if (!previous.empty()) question += fmt::format("<previous-summary>\n{}\n</previous-summary>\n\n", previous);
    question.append(previous.empty() ? kFirst : kUpdate).append(kSections);
    std::string summary;
    try {
        summary = base::Trim(model({{"system", std::string(kSummarizer)}, {"user", question}}, {}, stop).text);
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("compaction LLM call failed: {}", error.what()));
    }
    if (summary.empty()) base::ThrowInternal("compaction returned empty summary");
    return {std::move(summary), std::move(kept), head.size(), tokens_before};
}

// The latest message from which on the estimate reaches `keep`, else 1. One that would leave no room for others is
// behind the cut.
std::size_t CutFor(const Messages& messages, std::int64_t keep, std::int64_t max) {
    std::int64_t sum = 0;
    for (std::size_t at = messages.size(); at-- > 1;)
        if ((sum += TokensOf(messages[at])) >= keep) return sum > max && at + 1 < messages.size() ? at + 1 : at;
    return 1;
}

// The nearest message of this role at or before `at`, else 1.
std::size_t Back(const Messages& messages, std::size_t at, std::string_view role) {
    while (at > 1 && messages[at].role != role) --at;
    return std::max<std::size_t>(at, 1);
}

// The nearest message of this role behind `at`, else the end.
std::size_t Next(const Messages& messages, std::size_t at, std::string_view role) {
    while (++at < messages.size() && messages[at].role != role) continue;
    return std::min(at, messages.size());
}

}  // namespace

std::optional<CompactResult> Compact(const Messages& messages, std::int64_t room, std::int64_t keep_recent,
                                     const LLMCaller& model, const std::stop_token& stop) {
    if (messages.size() < 2) return std::nullopt;
    const Part all(messages);
    // What is kept must leave room, or each turn would compact again.
    const std::int64_t most = room / 2;
    const std::size_t wanted = CutFor(messages, std::min(keep_recent, most), most);
    const auto from = [&](std::size_t at) {
        return Messages(all.begin() + static_cast<std::ptrdiff_t>(at), all.end());
    };
    std::size_t user = Back(messages, wanted, "user");
    // A question that would leave no room for others becomes a part of the summary, unless it is the one at hand.
    if (user < wanted && TokensOf(messages[user]) + TokensOf(from(wanted)) > most)
        if (const std::size_t next = Next(messages, wanted, "user"); next < messages.size()) user = next;
    Messages kept{messages.front()};
    if (HasNews(all.subspan(1, user - 1))) {
        std::ranges::move(from(user), std::back_inserter(kept));
        return Summarize(all.subspan(1, user - 1), std::move(kept), TokensOf(messages), room, model, stop);
    }
    // All that could go belongs to the question at hand: it stays, and its older steps become the summary. A step is an
    // answer with the results of its calls.
    const std::size_t step = Back(messages, wanted, "assistant");
    // An earlier summary may hold that question.
    const bool has_question = messages[user].role == "user" && !messages[user].isSummary;
    if (has_question ? step <= user + 1 : !HasNews(all.subspan(1, step - 1))) return std::nullopt;
    if (has_question) kept.push_back(messages[user]);
    std::ranges::move(from(step), std::back_inserter(kept));
    return Summarize(all.subspan(1, step - 1), std::move(kept), TokensOf(messages), room, model, stop);
}

std::optional<CompactResult> ForceCompact(const Messages& messages, std::int64_t room, const LLMCaller& model,
                                          const std::stop_token& stop) {
    if (messages.size() < 3) return std::nullopt;
    return Summarize(Part(messages).subspan(1), {messages.front()}, TokensOf(messages), room, model, stop);
}

ai::Message CompactionSummaryMessage(std::string_view summary) {
    return {
        .role = "user",
        .content = fmt::format("{}\n{}\n{}\n\nThe above is a compressed summary of the prior conversation. Continue "
                               "based on this context.",
                               kOpening, base::Trim(summary), kClosing),
        .isSummary = true};
}

Messages WithSummary(const CompactResult& compacted) {
    Messages messages{compacted.kept.front(),
                      CompactionSummaryMessage(compacted.summary),
                      {.role = "assistant", .content = std::string(kAcknowledgement), .isSummary = true}};
    messages.insert(messages.end(), compacted.kept.begin() + 1, compacted.kept.end());
    // Reasoning is only worth its bytes beside the turns that it led to.
    for (ai::Message& message : messages)
        if (message.toolCalls.empty()) message.reasoning = nullptr;
    return messages;
}

}  // namespace agents
