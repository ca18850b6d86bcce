/*
 * Finds emphasis and links that begin at a given place in a text. Both methods search for the
 * closing mark with Find, which keeps its last result in a member, one for each kind of mark.
 * Whether a place fits doesn't depend on where the search began, so places once passed needn't be
 * looked at again.
 */
#include "chat/platforms/markdown_spans.h"

#include <algorithm>
#include <cctype>

namespace chat {
namespace {

bool IsBlank(char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; }
// Each byte of a character beyond ASCII counts as a part of a word.
bool IsInWord(char c) { return static_cast<unsigned char>(c) >= 0x80 || std::isalnum(static_cast<unsigned char>(c)); }

}  // namespace

template <class Fits>
std::size_t MarkdownSpans::Find(std::size_t& found, std::size_t from, const Fits& fits) const {
    found = std::max(found, from);
    while (found < text_.size() && text_[found] != '\n' && !fits(found)) ++found;
    return found;
}

std::optional<Emphasis> MarkdownSpans::EmphasisAt(std::size_t at) {
    const char c = text_[at];
    if (c != '*' && c != '_') return std::nullopt;
    const std::string_view mark = text_.substr(at, text_.substr(at + 1).starts_with(c) ? 2 : 1);
    const std::size_t begin = at + mark.size();
    // An opening mark needs a word right behind it. "_" opens nothing inside a word, so
    // "my_sales_report" stays whole, while "*" may.
    if (begin == text_.size() || IsBlank(text_[begin]) || (c == '_' && at > 0 && IsInWord(text_[at - 1])))
        return std::nullopt;
    // The slots are 0 for "*", 1 for "**", 2 for "_" and 3 for "__".
    std::size_t& found = emphasis_ends_[2 * (c == '_') + mark.size() - 1];
    // Starting at begin + 1 leaves at least one character between the marks.
    const std::size_t end = Find(found, begin + 1, [&](std::size_t place) {
        const std::string_view rest = text_.substr(place);
        return rest.starts_with(mark) && !IsBlank(text_[place - 1]) &&
               !(c == '_' && rest.size() > mark.size() && IsInWord(rest[mark.size()]));
    });
    if (!text_.substr(end).starts_with(mark)) return std::nullopt;
    return Emphasis{text_.substr(begin, end - begin), mark, end + mark.size()};
}

std::optional<Link> MarkdownSpans::LinkAt(std::size_t at) {
    if (text_[at] != '[') return std::nullopt;
    const std::size_t middle = Find(text_end_, at, [&](std::size_t place) { return text_[place] == ']'; });
    if (!text_.substr(middle).starts_with("](")) return std::nullopt;
    const std::size_t end = Find(address_end_, middle, [&](std::size_t place) { return text_[place] == ')'; });
    if (!text_.substr(end).starts_with(')')) return std::nullopt;
    return Link{text_.substr(at + 1, middle - at - 1), text_.substr(middle + 2, end - middle - 2), end + 1};
}

}  // namespace chat
