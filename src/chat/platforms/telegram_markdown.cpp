#include "chat/platforms/telegram_markdown.h"

#include <optional>

#include "chat/platforms/markdown_spans.h"

namespace chat {
namespace {

constexpr std::string_view kMarks = "_*`[";

// How much at the front means the same to Telegram: an escaped mark or code. 0 when it is none of them.
std::size_t SameLength(std::string_view text) {
    if (text.front() == '\\') return text.size() > 1 && kMarks.find(text[1]) != kMarks.npos ? 2 : 0;
    if (text.front() == '`') {
        const std::string_view fence = text.starts_with("```") ? "```" : "`";
        const std::size_t end = text.find(fence, fence.size());
        return end == text.npos || end == fence.size() ? 0 : end + fence.size();
    }
    return 0;
}

// Emphasis as Telegram takes it, which would end it at the first of its marks.
std::optional<std::string> EmphasisFor(MarkdownSpans& spans, std::size_t& at) {
    const auto found = spans.EmphasisAt(at);
    if (!found) return std::nullopt;
    const char mark = found->mark.size() == 2 ? '*' : found->mark.front();
    if (found->text.find(mark) != found->text.npos) return std::nullopt;
    at = found->end;
    return std::string(1, mark).append(found->text).append(1, mark);
}

}  // namespace

std::string ToTelegramMarkdown(std::string_view markdown) {
    std::string text;
    MarkdownSpans spans(markdown);
    for (std::size_t at = 0; at < markdown.size();) {
        const auto link = spans.LinkAt(at);
        if (const std::size_t same = link ? link->end - at : SameLength(markdown.substr(at))) {
            text += markdown.substr(at, same);
            at += same;
        } else if (const auto emphasis = EmphasisFor(spans, at)) {
            text += *emphasis;
        } else {
            if (kMarks.find(markdown[at]) != kMarks.npos) text += '\\';
            text += markdown[at++];
        }
    }
    return text;
}

}  // namespace chat
