/*
 * Turns Markdown into plain text line by line. ToPlainText tracks code fences and drops rules,
 * PlainLine handles what stands at the beginning of a line, and PlainWords resolves the marks
 * within it, calling itself for emphasis inside emphasis.
 */
#include "chat/platforms/plain_text.h"

#include <algorithm>
#include <cctype>

#include "base/text/values.h"
#include "chat/platforms/markdown_spans.h"

namespace chat {
namespace {

constexpr std::string_view kFence = "```";
// Marks within marks within marks.
constexpr int kMaxDepth = 8;
constexpr std::string_view kEscaped = "\\`*_{}[]()#+-.!|~>";

bool IsLetterOrDigit(std::string_view text, std::size_t at) {
    return at < text.size() && std::isalnum(static_cast<unsigned char>(text[at]));
}

// Phones would take what follows an address at once for a part of it.
std::string AddressIn(const Link& link, std::string_view rest) {
    std::string text = link.text.empty() || link.text == link.address ? "" : std::string(link.text) + " ";
    text += link.address;
    if (!rest.empty() && rest.front() != ' ') text += ' ';
    return text;
}

// The order of the branches matters: escapes come first, then code, so that marks within "`ls
// *_*`" stay as they are. A mark without an end falls through to the last branch and is copied. At
// kMaxDepth emphasis is no longer looked for, which bounds the recursion.
std::string PlainWords(std::string_view line, int depth = 0) {
    std::string text;
    MarkdownSpans spans(line);
    for (std::size_t at = 0; at < line.size();) {
        const std::string_view rest = line.substr(at);
        if (rest.size() > 1 && rest.front() == '\\' && kEscaped.find(rest[1]) != kEscaped.npos) {
            text += rest[1];
            at += 2;
        } else if (const std::size_t end = rest.front() == '`' ? rest.find('`', 1) : rest.npos; end != rest.npos) {
            text += rest.substr(1, end - 1);
            at += end + 1;
        } else if (const auto link = spans.LinkAt(rest.starts_with("![") ? at + 1 : at)) {
            text += AddressIn(*link, line.substr(link->end));
            at = link->end;
        } else if (const auto found = depth < kMaxDepth ? spans.EmphasisAt(at) : std::nullopt;
                   // "2*3*4" is a product.
                   found && !(at > 0 && IsLetterOrDigit(line, at - 1) && IsLetterOrDigit(line, found->end))) {
            text += PlainWords(found->text, depth + 1);
            at = found->end;
        } else {
            text += line[at++];
        }
    }
    return text;
}

bool HasOnly(std::string_view text, std::string_view characters) {
    // The least length also keeps an empty line from counting as a rule.
    return text.size() > 2 && text.find_first_not_of(characters) == text.npos;
}

// "---", and the line under the head of a table.
bool IsRule(std::string_view line) {
    return HasOnly(line, "-") || HasOnly(line, "*") || HasOnly(line, "_") ||
           (HasOnly(line, "|-: ") && line.find('-') != line.npos && line.find('|') != line.npos);
}

std::string PlainLine(std::string_view line) {
    const std::size_t indent = std::min(line.find_first_not_of(' '), line.size());
    std::string_view rest = line.substr(indent);
    std::string begin(indent, ' ');
    while (rest.starts_with("> ")) rest.remove_prefix(2);
    const std::size_t marks = std::min(rest.find_first_not_of('#'), rest.size());
    // A heading has one to six "#" and a space: "# Menu" loses two characters, while "#1" stays.
    if (marks > 0 && marks <= 6 && rest.substr(marks).starts_with(' ')) rest.remove_prefix(marks + 1);
    if (rest.starts_with("* ") || rest.starts_with("+ ")) {
        rest.remove_prefix(2);
        begin += "- ";
    }
    // Only the outer bars of a table's row go: "| 1 | **2** |" ends up as "1 | 2".
    if (rest.size() > 1 && rest.starts_with('|') && rest.ends_with('|')) rest = rest.substr(1, rest.size() - 2);
    return begin + PlainWords(begin.empty() ? base::Trim(rest) : rest);
}

}  // namespace

std::string ToPlainText(std::string_view markdown) {
    std::string text;
    bool is_code = false;
    while (!markdown.empty()) {
        const std::string_view line = markdown.substr(0, markdown.find('\n'));
        const bool has_end = line.size() < markdown.size();
        // Takes the line break along with the line. Without that one character more, the loop
        // would stand still at an empty line.
        markdown.remove_prefix(line.size() + (has_end ? 1 : 0));
        const std::string_view words = base::Trim(line);
        const bool is_fence = words.starts_with(kFence);
        if (is_fence) is_code = !is_code;
        // Fences and rules vanish with their line breaks. Within code, "---" is content and is
        // kept. A fence that never closes leaves the rest of the text as code.
        if (is_fence || (!is_code && IsRule(words))) continue;
        text += is_code ? std::string(line) : PlainLine(line);
        if (has_end) text += '\n';
    }
    return std::string(base::Trim(text));
}

}  // namespace chat
