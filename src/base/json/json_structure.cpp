/*
 * Checks that JSON can be parsed again as part of a larger document. ParseStructure answers a text
 * nested too deeply with nothing, CheckReadable throws for such a value, and both measure nesting
 * with Depth.
 */
#include "base/json/json_structure.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/text/values.h"

namespace json {
namespace {

constexpr int kMaxDepth = 450;  // the parser takes 500

// A scalar or an empty list counts 1 and each level around it adds 1, so [[7]] gives 3.
int Depth(const Value& value) {
    int inner = 0;
    if (const auto* list = value.if_array())
        for (const Value& element : *list) inner = std::max(inner, Depth(element));
    if (const auto* object = value.if_object())
        for (const auto& member : *object) inner = std::max(inner, Depth(member.value()));
    return inner + 1;
}

// NaN counts as well; integers and strings fall through to false.
bool HasInfinity(const Value& value) {
    if (const double* number = value.if_double()) return !std::isfinite(*number);
    if (const auto* list = value.if_array()) return std::ranges::any_of(*list, HasInfinity);
    const auto* object = value.if_object();
    return object && std::ranges::any_of(*object, [](const auto& member) { return HasInfinity(member.value()); });
}

}  // namespace

void CheckReadable(const Value& value) {
    // The document around it adds some levels.
    constexpr int kMaxAround = 5;
    // 450 - 5 = 445: a depth of 445 still passes, 446 throws.
    if (Depth(value) > kMaxDepth - kMaxAround) base::ThrowInvalid("the JSON is nested too deeply");
    if (HasInfinity(value)) base::ThrowInvalid("the JSON has a number that is too large");
}

std::optional<Value> ParseStructure(std::string_view text) {
    const std::string_view trimmed = base::Trim(text);
    // Spares parsing a scalar such as 7, which is valid JSON but no structure.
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
