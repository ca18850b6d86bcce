#include "agents/loop/stream_sanitizer.h"

#include <algorithm>
#include <utility>

#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kThinking[] = {"think", "thinking", "antml:thinking"};
constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";

bool IsThinking(std::string_view name) { return std::ranges::find(kThinking, name) != std::end(kThinking); }

std::string_view NameOf(std::string_view tag) {
    if (tag.starts_with('/')) tag.remove_prefix(1);
    tag = base::Trim(tag);
    return tag.substr(0, tag.find_first_of(" \t\r\n/"));
}

// Whether a text that begins with "<" may still become a thinking tag.
bool MayThink(std::string_view text) {
    text.remove_prefix(1);
    if (text.starts_with('/')) text.remove_prefix(1);
    const std::size_t end = text.find_first_of(" \t\r\n/>");
    const std::string_view name = text.substr(0, end);
    return std::ranges::any_of(
        kThinking, [&](std::string_view one) { return end == text.npos ? one.starts_with(name) : one == name; });
}

// Behind the thinking block with which the text begins. 0: it begins with something else. npos: that isn't known yet.
std::size_t EndOfThinking(std::string_view text, bool is_final) {
    if (!text.starts_with('<')) return 0;
    const std::size_t end = text.find('>');
    if (end == text.npos) return !is_final && MayThink(text) ? text.npos : 0;
    if (!IsThinking(text.substr(1, end - 1))) return 0;
    // Some models close it by another of its names.
    std::size_t closed = text.npos;
    for (const std::string_view name : kThinking)
        if (const auto at = text.find("</" + std::string(name) + ">", end); at != text.npos)
            closed = std::min(closed, at + name.size() + 3);
    return closed;
}

}  // namespace

void StreamSanitizer::Write(std::string_view piece) {
    pending_ += piece;
    if (has_begun_) Process(false);
    else Begin(false);
}

void StreamSanitizer::Flush(bool is_whole) {
    if (has_begun_) Process(true);
    else Begin(true);
    if (is_whole && std::exchange(depth_, 0) > 0) Emit(std::exchange(hidden_, {}));
}

void StreamSanitizer::Begin(bool is_final) {
    for (std::string_view rest = pending_;;) {
        rest.remove_prefix(std::min(rest.find_first_not_of(kWhiteSpace), rest.size()));
        const std::size_t end = rest.empty() ? rest.npos : EndOfThinking(rest, is_final);
        if (end == 0) break;
        if (end == rest.npos) {
            if (is_final) pending_.clear();
            return;
        }
        rest.remove_prefix(end);
    }
    has_begun_ = true;
    Process(is_final);
}

void StreamSanitizer::Process(bool is_final) {
    std::string_view rest = pending_;
    while (!rest.empty()) {
        const std::size_t tag = std::min(rest.find('<'), rest.size());
        Emit(rest.substr(0, tag));
        rest.remove_prefix(tag);
        if (rest.empty()) break;
        const std::size_t end = rest.find('>');
        if (!MayThink(rest)) {
            // It may hold another "<".
            Emit(rest.substr(0, 1));
            rest.remove_prefix(1);
        } else if (end == rest.npos) {
            if (!is_final) break;
            Emit(rest);
            rest = {};
        } else {
            TakeTag(rest.substr(0, end + 1));
            rest.remove_prefix(end + 1);
        }
    }
    pending_.erase(0, pending_.size() - rest.size());
}

void StreamSanitizer::TakeTag(std::string_view tag) {
    const std::string_view inner = tag.substr(1, tag.size() - 2);
    if (!IsThinking(NameOf(inner))) return Emit(tag);
    const bool closes = inner.starts_with('/');
    if (closes && depth_ == 0) return Emit(tag);
    depth_ += closes ? -1 : 1;
    if (depth_ == 0) hidden_.clear();
    else hidden_ += tag;
}

void StreamSanitizer::Emit(std::string_view text) {
    if (depth_ > 0) hidden_ += text;
    else if (!text.empty()) on_text_(text);
}

std::string VisibleText(std::string_view answer) {
    std::string visible;
    StreamSanitizer sanitizer([&](std::string_view text) { visible += text; });
    sanitizer.Write(answer);
    sanitizer.Flush();
    return std::string(base::Trim(visible));
}

}  // namespace agents
