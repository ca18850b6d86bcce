#include "engine/parameters/quoted_text.h"

#include <algorithm>
#include <utility>

#include "engine/parameters/escaping.h"

namespace engine {

void QuotedText::Add(char written) {
    if (text_.pieces.empty() || text_.pieces.back().isExpression) text_.pieces.emplace_back();
    text_.pieces.back().text += written;
}

void QuotedText::AddValue(std::string& value) {
    text_.pieces.push_back({.isExpression = true});
    values_.push_back(&value);
}

std::string QuotedText::End() {
    workflows::Template text = std::exchange(text_, {});
    const std::vector<std::string*> values = std::exchange(values_, {});
    // '[{{x}}]' is rather a text in brackets than a list.
    const bool may_be_json =
        std::ranges::any_of(text.pieces, [](const auto& piece) { return piece.text.find('"') != std::string::npos; });
    if (may_be_json && !values.empty()) {
        workflows::MarkJsonPlaces(text);
        std::vector<std::string> written;
        for (const std::string* value : values) written.push_back(*value);
        written = WriteValues(text, std::move(written));
        for (std::size_t at = 0; at < values.size(); ++at) *values[at] = std::move(written[at]);
    }
    std::string whole;
    auto next = values.begin();
    for (const auto& piece : text.pieces) whole += piece.isExpression ? **next++ : piece.text;
    return whole;
}

}  // namespace engine
