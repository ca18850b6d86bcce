#include "chat/platforms/markdown_spans.h"

#include <cctype>

namespace chat {
namespace {

bool IsBlank(char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; }
bool IsInWord(char c) { return static_cast<unsigned char>(c) >= 0x80 || std::isalnum(static_cast<unsigned char>(c)); }

}  // namespace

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
        return Emphasis{line.substr(begin, end - begin), mark, rest};
    }
    return std::nullopt;
}

std::optional<Link> LinkAt(std::string_view line, std::size_t at) {
    if (line[at] != '[') return std::nullopt;
    const std::size_t middle = line.find("](", at);
    if (middle == line.npos || line.substr(at, middle - at).find(']') != line.npos) return std::nullopt;
    const std::size_t end = line.find(')', middle);
    if (end == line.npos) return std::nullopt;
    return Link{line.substr(at + 1, middle - at - 1), line.substr(middle + 2, end - middle - 2), end + 1};
}

}  // namespace chat
