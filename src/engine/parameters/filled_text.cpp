/*
 * Cuts a filled-in text into smaller ones and carries along which ranges came from expressions.
 * Split and Elements rely on Part, which trims a range and shifts the values' positions to the new
 * text.
 */
#include "engine/parameters/filled_text.h"

#include <algorithm>
#include <iterator>

#include "base/json/json_structure.h"
#include "base/text/values.h"
#include "engine/parameters/path.h"

namespace engine {

std::string_view FilledText::Beginning() const {
    return std::string_view(text).substr(0, values.empty() ? text.size() : values.front().begin);
}

FilledText FilledText::Part(std::size_t begin, std::size_t end) const {
    const std::string_view whole = std::string_view(text).substr(begin, end - begin);
    const std::string_view trimmed = base::Trim(whole);
    // trimmed points into text, so the pointers' difference is its position. A blank part keeps
    // its old begin.
    if (!trimmed.empty()) begin = trimmed.data() - text.data();
    end = begin + trimmed.size();
    FilledText part{.setting = setting, .text = std::string(trimmed)};
    // Touching an edge is enough, so even an empty value marks its part as not written out.
    // Splitting "ab,cd" with a value at 1 to 4 gives "ab" the range 1 to 2 and "cd" the range 0 to
    // 1.
    for (const Value& value : values)
        if (value.begin <= end && value.end >= begin)
            part.values.push_back({std::max(value.begin, begin) - begin, std::min(value.end, end) - begin});
    return part;
}

std::vector<FilledText> FilledText::Split(char separator) const {
    std::vector<FilledText> parts;
    std::size_t begin = 0;
    for (std::size_t end = 0; (end = text.find(separator, begin)) != text.npos; begin = end + 1)
        parts.push_back(Part(begin, end));
    parts.push_back(Part(begin, text.size()));
    return parts;
}

std::vector<FilledText> FilledText::Elements() const {
    FilledText trimmed = Part(0, text.size());
    if (trimmed.text.empty()) return {};
    const auto value = json::ParseStructure(trimmed.text);
    const json::Array* const list = value ? value->if_array() : nullptr;
    if (!list) return {std::move(trimmed)};
    std::vector<FilledText> elements;
    for (const json::Value& element : *list) {
        FilledText one{.setting = setting, .text = TextOf(element)};
        // A value may have begun a new element.
        if (!IsWrittenOut()) one.values.push_back({0, one.text.size()});
        // Nested lists come out flat this way, and empty elements drop out.
        std::ranges::move(one.Elements(), std::back_inserter(elements));
    }
    return elements;
}

}  // namespace engine
