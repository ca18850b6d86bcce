#include "agents/sessions/session_titles.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "ai/models/completions.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

using namespace std::string_view_literals;

constexpr auto kLimit = std::chrono::seconds(20);
constexpr double kTemperature = 0.2;
constexpr std::size_t kMaxMessage = 2000;
constexpr std::size_t kMaxAnswer = 3000;
constexpr std::size_t kMaxTitle = 30;

constexpr std::string_view kPrompt =
    "You name chat sessions. Given the user's first message and the assistant's reply, output ONE short title "
    "describing what the user wants to do.\n"
    "\n"
    "Rules:\n"
    "- Output the title only: no quotes, no markdown, no \"Title:\" prefix, no trailing punctuation.\n"
    "- Keep it short and concrete: at most 20 characters for Chinese, at most 8 words for English.\n"
    "- Describe the user's goal or topic, not the assistant's wording.\n"
    "- Use the same language as the user's message.\n"
    "- Never mention that you are an AI or write anything before/after the title.";

constexpr std::string_view kLabels[] = {"title", "session title", "标题", "会话标题"};
constexpr std::string_view kColons[] = {":", "："};
constexpr std::string_view kMarkup[] = {"#", "*", "-", "•", "·", " "};
constexpr std::pair<std::string_view, std::string_view> kQuotes[] = {
    {"\"", "\""}, {"'", "'"},   {"`", "`"},   {"“", "”"}, {"„", "“"}, {"‘", "’"},   {"「", "」"},
    {"『", "』"}, {"《", "》"}, {"【", "】"}, {"[", "]"}, {"(", ")"}, {"（", "）"}, {"«", "»"}};
constexpr std::string_view kEnds[] = {"。", "．", ".", "！", "!", "？", "?", "，", ",", "；", ";", "、"};

std::string_view DropFirst(std::string_view text, std::span<const std::string_view> all) {
    for (;;) {
        const auto found = std::ranges::find_if(all, [&](std::string_view one) { return text.starts_with(one); });
        if (found == all.end()) return text;
        text.remove_prefix(found->size());
    }
}

std::string_view DropLast(std::string_view text, std::span<const std::string_view> all) {
    for (;;) {
        const auto found = std::ranges::find_if(all, [&](std::string_view one) { return text.ends_with(one); });
        if (found == all.end()) return text;
        text.remove_suffix(found->size());
    }
}

// Drops markup, also the emphasis that ends at the end: "**Monthly report**".
std::string_view DropMarkup(std::string_view text) {
    const std::string_view rest = DropFirst(text, kMarkup);
    const std::string_view before = text.substr(0, text.size() - rest.size());
    text = rest;
    for (std::size_t at = before.size(); at > 0 && before[at - 1] == '*' && text.ends_with('*'); --at)
        text.remove_suffix(1);
    return text;
}

// Drops quotes or brackets that stand around the whole text, and not those of "(a) or (b)".
std::string_view DropPair(std::string_view text) {
    for (const auto& [open, close] : kQuotes) {
        if (text.size() < open.size() + close.size() || !text.starts_with(open) || !text.ends_with(close)) continue;
        const std::string_view within = text.substr(open.size(), text.size() - open.size() - close.size());
        const std::size_t end = within.find(close);
        if (end == within.npos || within.substr(0, end).find(open) != within.npos) return within;
    }
    return text;
}

std::string_view FirstLine(std::string_view text) {
    text = base::Trim(text);
    return base::Trim(text.substr(0, text.find('\n')));
}

std::string_view DropLabel(std::string_view text) {
    std::size_t colon = text.npos;
    for (const std::string_view one : kColons) colon = std::min(colon, text.find(one));
    if (colon == text.npos) return text;
    const std::string label = base::Lower(base::Trim(text.substr(0, colon)));
    if (std::ranges::find(kLabels, label) == std::end(kLabels)) return text;
    return base::Trim(DropFirst(text.substr(colon), kColons));
}

std::string Clipped(std::string_view text, std::size_t max) {
    text = base::Trim(text);
    const std::string_view first = base::FirstCharacters(text, max);
    return std::string(first) + (first.size() < text.size() ? "…" : "");
}

// At the end of a word, unless that leaves too little, as where a language has no blanks.
std::string_view CutTitle(std::string_view text) {
    const std::string_view first = base::FirstCharacters(text, kMaxTitle);
    if (first.size() == text.size() || text[first.size()] == ' ') return first;
    const std::size_t end = first.find_last_of(' ');
    return end == first.npos || end < first.size() / 2 ? first : first.substr(0, end);
}

}  // namespace

std::string CleanSessionTitle(std::string_view text) {
    text = DropMarkup(DropLabel(FirstLine(text)));
    // A full stop may stand within the quotes or behind them.
    for (std::string_view before; before != text;) {
        before = text;
        text = base::Trim(DropPair(text));
        text = base::Trim(DropLast(text, kEnds));
    }
    return std::string(base::Trim(DropLast(CutTitle(text), kEnds)));
}

std::string SessionTitles::FirstMessage(const std::string& session) {
    for (const AgentMessage& message : messages_.GetAllAgentMessages(session))
        if (message.role == "user") return message.content;
    return "";
}

void SessionTitles::NameSession(const Asker& asker, std::string_view answer, const std::stop_token& stop) try {
    const std::string message = FirstMessage(asker.sessionUid);
    std::string conversation;
    for (const auto& [role, text] :
         {std::pair("user", Clipped(message, kMaxMessage)), std::pair("assistant", Clipped(answer, kMaxAnswer))})
        if (!text.empty())
            conversation += fmt::format("{}<{}>\n{}\n</{}>", conversation.empty() ? "" : "\n\n", role, text, role);
    if (conversation.empty()) return;
    const ai::Completion completion =
        completions_.Complete({.project = asker.project,
                               .provider = asker.product,
                               .model = asker.model,
                               .apiKey = asker.apiKey,
                               .messages = {{"system", std::string(kPrompt)}, {"user", conversation}},
                               .temperature = kTemperature,
                               .fast = true,
                               .deadline = std::chrono::steady_clock::now() + kLimit,
                               .stop = stop});
    const std::string title = CleanSessionTitle(completion.text);
    if (!title.empty()) sessions_.NameUnnamed(asker.sessionUid, title);
} catch (const base::Error& error) {
    base::log::Warning("[agent] generate session title failed for {}: {} {}", asker.sessionUid, error.what(),
                       error.Cause());
}

}  // namespace agents
