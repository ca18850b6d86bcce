#include "engine/conditions/conditions.h"

#include <fmt/format.h>

#include "base/reason.h"
#include "engine/conditions/comparison.h"
#include "engine/parameters/path.h"

namespace engine {
namespace {

constexpr ComparisonRules kRules{.equalTimesMatch = true};

base::Reason ReasonOf(Unreadable::As wanted) {
    switch (wanted) {
        case Unreadable::As::Boolean: return base::Because("no_boolean");
        case Unreadable::As::DateTime: return base::Because("no_date");
        case Unreadable::As::Pattern: return base::Because("no_pattern");
        case Unreadable::As::Number:
        case Unreadable::As::Integer: break;
    }
    return base::Because("no_number");
}

[[noreturn]] void Refuse(std::size_t position, const Unreadable& failure, std::string_view value) {
    std::string_view wrong;
    switch (failure.as) {
        case Unreadable::As::Number: wrong = "not number, invalid"; break;
        case Unreadable::As::Integer:
            wrong = failure.value == 1 ? "not integer, invalid" : "not number, invalid";
            break;
        case Unreadable::As::Boolean: wrong = "not bool value"; break;
        case Unreadable::As::DateTime: wrong = "invalid format"; break;
        case Unreadable::As::Pattern: wrong = "invalid regular expression"; break;
    }
    base::ThrowInvalid(fmt::format("[{}]的value{}:{:.1000} {}", position, failure.value, value, wrong),
                       ReasonOf(failure.as).At("condition_list").With("value", value));
}

}  // namespace

std::optional<bool> HandleCondition(const std::vector<Condition>& conditions, std::string_view relation) {
    const bool all = relation == "and";
    const bool any = relation == "or";
    for (std::size_t position = 0; position < conditions.size(); ++position) {
        const Condition& condition = conditions[position];
        const std::string value1 = TextOf(condition.value1);
        const std::string value2 = TextOf(condition.value2);
        try {
            // An unknown comparison is neither true nor false.
            const auto holds = Compare(condition.type, value1, condition.operation, value2, kRules);
            if (holds && ((all && !*holds) || (any && *holds))) return any;
        } catch (const Unreadable& failure) {
            Refuse(position, failure, failure.value == 1 ? value1 : value2);
        }
    }
    if (!all && !any) return std::nullopt;
    return all;
}

}  // namespace engine
