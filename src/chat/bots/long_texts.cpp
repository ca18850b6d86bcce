#include "chat/bots/long_texts.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace chat {
namespace {

constexpr std::string_view kFence = "```";
constexpr std::string_view kClosing = "\n```";
constexpr std::size_t kMaxOpening = 40;

// The line that opens the block of code in which the text ends; "" where it ends in none.
std::string OpenFence(std::string_view text) {
    std::string_view opening;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        if (line.starts_with(kFence)) opening = opening.empty() ? line : std::string_view();
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return std::string(opening.size() > kMaxOpening ? kFence : opening);
}

std::string_view FirstLines(std::string_view text, std::size_t max) {
    const std::string_view piece = base::FirstBytes(text, max);
    const std::size_t end = piece.rfind('\n');
    return end != piece.npos && end > 0 ? piece.substr(0, end) : piece;
}

}  // namespace

std::string Truncated(std::string text, std::size_t max, std::string_view mark) {
    if (text.size() <= max) return text;
    std::string_view kept = base::FirstBytes(text, max - mark.size());
    for (const char end : {'\n', ' '})
        if (const std::size_t place = kept.rfind(end); place != kept.npos && place > kept.size() / 2) {
            kept = kept.substr(0, place);
            break;
        }
    kept = kept.substr(0, kept.find_last_not_of(" \n") + 1);
    return std::string(kept).append(mark);
}

std::vector<std::string> Split(std::string_view text, std::size_t max) {
    std::vector<std::string> pieces;
    std::string opening;  // of the block of code that the last cut has torn
    while (opening.size() + text.size() > max) {
        std::string_view piece = FirstLines(text, max - opening.size());
        std::string fence = OpenFence(opening + std::string(piece));
        if (!fence.empty()) {
            piece = FirstLines(text, max - opening.size() - kClosing.size());
            fence = OpenFence(opening + std::string(piece));
        }
        pieces.push_back(opening + std::string(piece) + std::string(fence.empty() ? "" : kClosing));
        text.remove_prefix(piece.size());
        if (text.starts_with('\n')) text.remove_prefix(1);
        opening = fence.empty() ? "" : fence + "\n";
    }
    if (!text.empty()) pieces.push_back(opening + std::string(text));
    return pieces;
}

}  // namespace chat
