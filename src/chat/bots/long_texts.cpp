#include "chat/bots/long_texts.h"

#include "base/text/utf8.h"

namespace chat {
namespace {

constexpr std::string_view kCut = "\n\n... _(content truncated due to length limit)_";

}  // namespace

std::string Truncated(std::string text, std::size_t max) {
    if (text.size() <= max) return text;
    std::string_view kept = base::FirstBytes(text, max - kCut.size());
    for (const char end : {'\n', ' '})
        if (const std::size_t place = kept.rfind(end); place != kept.npos && place > kept.size() / 2) {
            kept = kept.substr(0, place);
            break;
        }
    kept = kept.substr(0, kept.find_last_not_of(" \n") + 1);
    return std::string(kept).append(kCut);
}

std::vector<std::string> Split(std::string_view text, std::size_t max) {
    std::vector<std::string> pieces;
    while (text.size() > max) {
        std::string_view piece = base::FirstBytes(text, max);
        if (const std::size_t end = piece.rfind('\n'); end != piece.npos && end > 0) piece = piece.substr(0, end);
        pieces.emplace_back(piece);
        text.remove_prefix(piece.size());
        if (text.starts_with('\n')) text.remove_prefix(1);
    }
    if (!text.empty()) pieces.emplace_back(text);
    return pieces;
}

}  // namespace chat
