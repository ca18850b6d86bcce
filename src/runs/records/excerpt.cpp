/*
 * Replaces a large text by its place in the run's trigger data, and reads it back from there.
 * FindExcerpt looks for the text as it is and then with the three HTML characters escaped, and
 * ReadExcerpt undoes either. StoredOutput and ReadOutput apply this to the output column, where a
 * mark in front tells an excerpt from an ordinary output.
 */
#include "runs/records/excerpt.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/text/utf8.h"

namespace runs {
namespace {

// The two lists go together by position, and the code relies on all escapes having the same
// length.
constexpr std::string_view kEscaped = "<>&";
constexpr std::array<std::string_view, kEscaped.size()> kEscapes = {"\\u003c", "\\u003e", "\\u0026"};
constexpr std::size_t kEscapeLength = kEscapes[0].size();

// In linear time, whatever callers send.
std::optional<std::size_t> Find(std::string_view data, std::string_view text) {
    const void* const found = ::memmem(data.data(), data.size(), text.data(), text.size());
    if (!found) return std::nullopt;
    return static_cast<const char*>(found) - data.data();
}

std::string WithEscapes(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size() + text.size() / 8);
    while (!text.empty()) {
        const std::size_t plain = std::min(text.find_first_of(kEscaped), text.size());
        escaped.append(text, 0, plain);
        if (plain < text.size()) escaped += kEscapes[kEscaped.find(text[plain])];
        text.remove_prefix(std::min(plain + 1, text.size()));
    }
    return escaped;
}

// Of a JSON text: there a backslash may itself be escaped by another one.
std::string WithoutEscapes(std::string_view text) {
    std::string plain;
    plain.reserve(text.size());
    while (!text.empty()) {
        const std::size_t next = std::min(text.find('\\'), text.size());
        plain.append(text, 0, next);
        text.remove_prefix(next);
        const auto escape = std::ranges::find(kEscapes, text.substr(0, kEscapeLength));
        const std::size_t length = std::min<std::size_t>(escape == kEscapes.end() ? 2 : kEscapeLength, text.size());
        if (escape == kEscapes.end()) plain.append(text, 0, length);
        else plain += kEscaped[static_cast<std::size_t>(escape - kEscapes.begin())];
        text.remove_prefix(length);
    }
    return plain;
}

}  // namespace

std::optional<Excerpt> FindExcerpt(std::string_view data, std::string_view text) {
    // MySQL stores other bytes in place of invalid ones.
    if (text.size() < kLargeText || text.size() > data.size() || !base::IsUtf8(data)) return std::nullopt;
    const auto excerpt = [](std::size_t at, std::size_t size, bool is_escaped) {
        return Excerpt{static_cast<std::int64_t>(at), static_cast<std::int64_t>(size), is_escaped};
    };
    if (const auto at = Find(data, text)) return excerpt(*at, text.size(), false);
    if (text.find_first_of(kEscaped) == text.npos) return std::nullopt;
    // The excerpt's size is that of the escaped form, as it counts bytes of the data: "a<b" takes
    // 8 there, not 3.
    const std::string escaped = WithEscapes(text);
    const auto at = Find(data, escaped);
    // One that has had such escapes before would come back without them.
    return at && WithoutEscapes(escaped) == text ? std::optional(excerpt(*at, escaped.size(), true)) : std::nullopt;
}

std::string ReadExcerpt(std::string_view data, const Excerpt& excerpt) {
    // `substr` throws for a start beyond the end, but shortens a size that is too large. So an
    // excerpt that doesn't fit its data gives less text or none, not an exception.
    const std::size_t at = std::min(static_cast<std::size_t>(excerpt.at), data.size());
    const std::string_view text = data.substr(at, static_cast<std::size_t>(excerpt.size));
    return excerpt.isEscaped ? WithoutEscapes(text) : std::string(text);
}

std::optional<std::string> StoredOutput(const Execution& run) {
    const std::string& output = run.workflowOutput;
    if (const auto excerpt = FindExcerpt(run.triggerData, output))
        return std::string(kExcerptMark) + json::Text(json::ToValue(*excerpt));
    // An output that itself begins with the mark gets a second one, or ReadOutput would take it
    // for an excerpt.
    return output.starts_with(kExcerptMark) ? std::optional(std::string(kExcerptMark) + output) : std::nullopt;
}

std::string StoredEmptyOutput() { return std::string(kExcerptMark) + json::Text(json::ToValue(Excerpt())); }

std::string ReadOutput(std::string_view data, std::string stored) {
    if (!stored.starts_with(kExcerptMark)) return stored;
    stored.erase(0, kExcerptMark.size());
    // A second mark means that the rest is the output itself. It can't be confused with an
    // excerpt, whose JSON begins with a brace.
    return stored.starts_with(kExcerptMark) ? stored : ReadExcerpt(data, json::To<Excerpt>(json::Parse(stored)));
}

}  // namespace runs
