/*
 * Gathers a quoted text piece by piece, then gives it whole with its values written to suit it.
 * Add and AddValue keep two lists in step, one pointer in values_ for each expression piece in
 * text_, and End empties both and walks them together. The strings behind the pointers must live
 * until End.
 */
#include "engine/parameters/quoted_text.h"

#include <re2/re2.h>

#include <algorithm>
#include <utility>

#include "base/text/values.h"
#include "engine/parameters/escaping.h"

namespace engine {
namespace {

// Unlike an object, {"a", "b"} has no colon behind a string.
bool IsArray(const workflows::Template& text) {
    static const re2::RE2 kString(R"re((?s)"(?:\\.|[^"\\])*")re");
    static const re2::RE2 kMember(R"(""\s*:)");
    std::string written;
    // A value counts as 0, so that its own quotes or colons can't mislead the patterns. With
    // strings cut to "", {"a": 1} becomes {"": 1} and matches kMember, while {"a", "b"} becomes
    // {"", ""} and doesn't.
    for (const auto& piece : text.pieces) written += piece.isExpression ? "0" : piece.text;
    re2::RE2::GlobalReplace(&written, kString, R"("")");
    return base::Trim(written).starts_with('{') && !re2::RE2::PartialMatch(written, kMember);
}

}  // namespace

void QuotedText::Add(char written) {
    if (text_.pieces.empty() || text_.pieces.back().isExpression) text_.pieces.emplace_back();
    text_.pieces.back().text += written;
}

void QuotedText::AddValue(std::string& value) {
    text_.pieces.push_back({.isExpression = true});
    values_.push_back(&value);
}

std::string QuotedText::End(bool may_be_array) {
    workflows::Template text = std::exchange(text_, {});
    const std::vector<std::string*> values = std::exchange(values_, {});
    // '[{{x}}]' is rather a text in brackets than a list.
    const bool may_be_json =
        std::ranges::any_of(text.pieces, [](const auto& piece) { return piece.text.find('"') != std::string::npos; });
    if (may_be_json && !values.empty()) {
        workflows::MarkJsonPlaces(text);
        std::vector<std::string> written;
        for (const std::string* value : values) written.push_back(*value);
        written = WriteValues(text, std::move(written),
                              may_be_array && IsArray(text) ? Notation::PostgresArray : Notation::Json);
        // The caller's own strings change too, not just the returned text.
        for (std::size_t at = 0; at < values.size(); ++at) *values[at] = std::move(written[at]);
    }
    std::string whole;
    auto next = values.begin();
    for (const auto& piece : text.pieces) whole += piece.isExpression ? **next++ : piece.text;
    return whole;
}

}  // namespace engine
