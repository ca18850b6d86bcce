#include "base/json/json_structure.h"

#include <algorithm>

#include "base/error.h"
#include "base/text/values.h"

namespace json {
namespace {

constexpr int kMaxDepth = 450;  // the parser takes 500

int Depth(const Value& value) {
    int inner = 0;
    if (const auto* list = value.if_array())
        for (const Value& element : *list) inner = std::max(inner, Depth(element));
    if (const auto* object = value.if_object())
        for (const auto& member : *object) inner = std::max(inner, Depth(member.value()));
    return inner + 1;
}

}  // namespace

std::optional<Value> ParseStructure(std::string_view text) {
    const std::string_view trimmed = base::Trim(text);
    if (!trimmed.starts_with('{') && !trimmed.starts_with('[')) return std::nullopt;
    try {
        Value value = Parse(text);
        if (Depth(value) > kMaxDepth) return std::nullopt;
        return value;
    } catch (const base::Error&) {
        return std::nullopt;
    }
}

}  // namespace json
