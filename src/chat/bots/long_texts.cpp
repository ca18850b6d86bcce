/*
 * Cuts long texts for chats so that their markup survives. Split takes a piece with FirstLines,
 * asks TornMarkdown or TornHtml what it leaves open, ends the piece with the closing and begins
 * the next one with the opening. Truncated keeps a single piece instead, and SendPieces hands
 * finished pieces on in order. Sizes are in bytes.
 */
#include "chat/bots/long_texts.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/text/utf8.h"

namespace chat {
namespace {

constexpr std::string_view kFence = "```";
constexpr std::size_t kMaxOpening = 40;
constexpr std::size_t kMaxPieces = 10;
constexpr std::size_t kMaxEntity = 8;

// What is open where a text is cut: how this piece ends it, and the next one begins it anew.
struct Torn {
    std::string closing;
    std::string opening;
};

Torn TornMarkdown(std::string_view text) {
    std::string_view opening;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        // A fence opens a block when none is open and ends it otherwise, so an even number of them
        // leaves nothing torn.
        if (line.starts_with(kFence)) opening = opening.empty() ? line : std::string_view();
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    if (opening.empty()) return {};
    // The whole line is repeated to keep the language: "```c" opens the next piece, too. A line of
    // more than 40 bytes shrinks to the bare fence.
    return {"\n```", std::string(opening.size() > kMaxOpening ? kFence : opening) + "\n"};
}

Torn TornHtml(std::string_view text) {
    std::vector<std::string_view> open;
    for (std::size_t at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
        const std::size_t end = text.find('>', at);
        // Without a '>' behind this '<' there is none behind later ones either.
        if (end == text.npos) break;
        const std::string_view tag = text.substr(at, end - at + 1);
        if (!tag.starts_with("</")) open.push_back(tag);
        else if (!open.empty()) open.pop_back();
    }
    Torn torn;
    for (const std::string_view tag : open) {
        // Closings go to the front, so the innermost tag ends first: "<b><i>" gives "</i></b>".
        torn.closing.insert(0, fmt::format("</{}>", tag.substr(1, tag.find_first_of(" >") - 1)));
        torn.opening += tag;
    }
    return torn;
}

// As many lines as fit, or else as many characters. Neither a tag is torn nor a character like "&lt;".
std::string_view FirstLines(std::string_view text, std::size_t max, Markup markup) {
    std::string_view piece = base::FirstBytes(text, max);
    if (const std::size_t end = piece.rfind('\n'); end != piece.npos && end > 0) piece = piece.substr(0, end);
    const auto keep_whole = [&](char first, char last, std::size_t longest) {
        const std::size_t begin = piece.rfind(first);
        // A cut at 0 would leave an empty piece. An '&' more than 8 bytes before the end is taken
        // for a plain one.
        if (begin == piece.npos || begin == 0 || piece.size() - begin > longest) return;
        if (piece.find(last, begin) == piece.npos) piece = piece.substr(0, begin);
    };
    if (markup == Markup::Html) {
        keep_whole('<', '>', max);
        keep_whole('&', ';', kMaxEntity);
    }
    return piece;
}

}  // namespace

std::string Truncated(std::string text, std::size_t max, std::string_view mark) {
    if (text.size() <= max) return text;
    // The mark must not be longer than `max`, as the difference is unsigned. The defaults leave
    // 4096 - 47 = 4049 bytes, and a line's or word's end counts only in their second half.
    std::string_view kept = base::FirstBytes(text, max - mark.size());
    for (const char end : {'\n', ' '})
        if (const std::size_t place = kept.rfind(end); place != kept.npos && place > kept.size() / 2) {
            kept = kept.substr(0, place);
            break;
        }
    kept = kept.substr(0, kept.find_last_not_of(" \n") + 1);
    return std::string(kept).append(mark);
}

std::vector<std::string> Split(std::string_view text, std::size_t max, Markup markup) {
    const auto torn_in = [&](const std::string& piece) {
        const Torn torn = markup == Markup::Html ? TornHtml(piece) : TornMarkdown(piece);
        // Marks without end are no marks.
        return torn.opening.size() + torn.closing.size() <= max / 2 ? torn : Torn();
    };
    std::vector<std::string> pieces;
    std::string opening;  // of what the last cut has torn
    while (opening.size() + text.size() > max) {
        const bool is_last = pieces.size() + 1 == kMaxPieces;
        const std::size_t room = max - opening.size() - (is_last ? kCut.size() : 0);
        std::string_view piece = FirstLines(text, room, markup);
        // Judged with the opening in front: otherwise a fence that ends the carried block would
        // look like one that begins another.
        Torn torn = torn_in(opening + std::string(piece));
        // The closing needs room, too. With 18 bytes, "<b>one</b>\n<i>two" has 17 and "</i>" makes
        // it 21, so the second cut gets 14 and ends behind "</b>".
        if (piece.size() + torn.closing.size() > room) {
            piece = FirstLines(text, room - torn.closing.size(), markup);
            torn = torn_in(opening + std::string(piece));
        }
        pieces.push_back(opening + std::string(piece) + torn.closing);
        if (is_last) {
            pieces.back() += kCut;
            return pieces;
        }
        text.remove_prefix(piece.size());
        // The end of the message stands for this line break.
        if (text.starts_with('\n')) text.remove_prefix(1);
        opening = torn.opening;
    }
    // An empty text gives no piece, and a carried opening isn't sent alone.
    if (!text.empty()) pieces.push_back(opening + std::string(text));
    return pieces;
}

void SendPieces(const std::vector<std::string>& pieces, const std::function<void(const std::string& piece)>& send,
                const std::function<void(const std::string& rest)>& on_rest) {
    for (auto next = pieces.begin(); next != pieces.end(); ++next) {
        // Joined from finished pieces, the rest also holds the closings and openings that Split
        // has added.
        if (next != pieces.begin()) on_rest(fmt::format("{}", fmt::join(next, pieces.end(), "\n")));
        send(*next);
    }
}

}  // namespace chat
