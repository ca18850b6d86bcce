/*
 * Splits streamed text into reasoning and text, even when a tag is spread over several pieces.
 * Add() keeps in held_ what can't be assigned yet and may pass through several places in one call.
 * In Place::Text pieces go on unchanged, so a later <think> remains text. End() has to follow the
 * last piece, or the held bytes would be lost.
 */
#include "ai/models/protocols/think_block.h"

#include <algorithm>

namespace ai {
namespace {

constexpr std::string_view kOpen = "<think>";
constexpr std::string_view kClose = "</think>";
constexpr std::string_view kBlanks = " \t\r\n";

// How many bytes at the end may be the beginning of the closing tag.
std::size_t OpenEnd(std::string_view text) {
    // Tries the longest beginning first: for "abc</th" the result is 4, so only "abc" is handed
    // on.
    for (std::size_t length = std::min(text.size(), kClose.size() - 1); length > 0; --length)
        if (text.ends_with(kClose.substr(0, length))) return length;
    return 0;
}

}  // namespace

void ThinkBlock::Add(std::string_view piece) {
    if (place_ == Place::Text) return text_(piece);
    held_ += piece;
    if (place_ == Place::Before) {
        const std::string_view begun =
            std::string_view(held_).substr(std::min(held_.find_first_not_of(kBlanks), held_.size()));
        if (begun.size() < kOpen.size() && kOpen.starts_with(begun)) return;
        // There is no block, so End() switches to Text and hands on everything held, including the
        // leading blanks.
        if (!begun.starts_with(kOpen)) return End();
        held_ = begun.substr(kOpen.size());
        place_ = Place::Inside;
    }
    if (place_ == Place::Inside) {
        const auto close = held_.find(kClose);
        const std::size_t sure = close == held_.npos ? held_.size() - OpenEnd(held_) : close;
        if (sure > 0) reasoning_(std::string_view(held_).substr(0, sure));
        held_.erase(0, close == held_.npos ? sure : close + kClose.size());
        if (close == held_.npos) return;
        place_ = Place::After;
    }
    // The text begins after the blank lines below the block.
    held_.erase(0, held_.find_first_not_of(kBlanks));
    if (!held_.empty()) End();
}

void ThinkBlock::End() {
    const std::string rest = std::exchange(held_, {});
    // A block that was never closed stays reasoning to its end.
    const bool is_reasoning = place_ == Place::Inside;
    if (!is_reasoning) place_ = Place::Text;
    if (!rest.empty()) (is_reasoning ? reasoning_ : text_)(rest);
}

}  // namespace ai
