#include "chat/platforms/telegram_markdown.h"

#include <algorithm>
#include <cctype>
#include <optional>

namespace chat {
namespace {

constexpr std::string_view kMarks = "_*`[";

bool IsBlank(char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; }
bool IsInWord(char c) { return static_cast<unsigned char>(c) >= 0x80 || std::isalnum(static_cast<unsigned char>(c)); }

// How much at the front means the same to Telegram: an escaped mark, code or a link. 0 when it is none of them.
std::size_t SameLength(std::string_view text) {
    if (text.front() == '\\') return text.size() > 1 && kMarks.find(text[1]) != kMarks.npos ? 2 : 0;
    if (text.front() == '`') {
        const std::string_view fence = text.starts_with("```") ? "```" : "`";
        const std::size_t end = text.find(fence, fence.size());
        return end == text.npos || end == fence.size() ? 0 : end + fence.size();
    }
    if (text.front() != '[') return 0;
    const std::string_view line = text.substr(0, text.find('\n'));
    const std::size_t middle = std::min(line.find(']'), line.size());
    const std::size_t end = line.substr(middle).starts_with("](") ? line.find(')', middle) : line.npos;
    return end == line.npos ? 0 : end + 1;
}

// Text that stands out from the rest of its line, such as "**this**".
struct Emphasis {
    std::string_view text;
    char mark = '*';      // Telegram's
    std::size_t end = 0;  // where the rest begins
};

std::optional<Emphasis> EmphasisAt(std::string_view line, std::size_t at) {
    const char c = line[at];
    if (c != '*' && c != '_') return std::nullopt;
    const std::string_view mark = line.substr(at, line.substr(at + 1).starts_with(c) ? 2 : 1);
    const std::size_t begin = at + mark.size();
    if (begin == line.size() || IsBlank(line[begin]) || (c == '_' && at > 0 && IsInWord(line[at - 1])))
        return std::nullopt;
    for (std::size_t end = line.find(mark, begin + 1); end != line.npos; end = line.find(mark, end + 1)) {
        const std::size_t rest = end + mark.size();
        if (IsBlank(line[end - 1]) || (c == '_' && rest < line.size() && IsInWord(line[rest]))) continue;
        const Emphasis found{line.substr(begin, end - begin), mark.size() == 2 ? '*' : c, rest};
        // Telegram would end it at the first mark.
        return found.text.find(found.mark) == line.npos ? std::optional(found) : std::nullopt;
    }
    return std::nullopt;
}

}  // namespace

std::string ToTelegramMarkdown(std::string_view markdown) {
    std::string text;
    for (std::size_t at = 0; at < markdown.size();) {
        if (const std::size_t same = SameLength(markdown.substr(at))) {
            text += markdown.substr(at, same);
            at += same;
        } else if (const auto found = EmphasisAt(markdown.substr(0, markdown.find('\n', at)), at)) {
            text.append(1, found->mark).append(found->text).append(1, found->mark);
            at = found->end;
        } else {
            if (kMarks.find(markdown[at]) != kMarks.npos) text += '\\';
            text += markdown[at++];
        }
    }
    return text;
}

}  // namespace chat
