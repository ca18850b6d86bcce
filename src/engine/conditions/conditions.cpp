/*
 * Joins typed comparisons with "and" or "or", in list order. Each condition's values are turned
 * into texts and judged by Compare, and the first result that settles the relation ends the loop,
 * so unreadable values behind it go unnoticed.
 */
#include "engine/conditions/conditions.h"

#include "engine/parameters/path.h"

namespace engine {
namespace {

constexpr ComparisonRules kRules{.equalTimesMatch = true};

}  // namespace

std::optional<bool> HandleCondition(const std::vector<Condition>& conditions, std::string_view relation) {
    const bool all = relation == "and";
    const bool any = relation == "or";
    for (std::size_t position = 0; position < conditions.size(); ++position) {
        const Condition& condition = conditions[position];
        if (!condition.missing.empty() && !condition.operation.empty()) throw LacksVariable{condition.missing};
        const std::string value1 = TextOf(condition.value1);
        const std::string value2 = TextOf(condition.value2);
        try {
            const auto holds = Compare(condition.type, value1, condition.operation, value2, kRules);
            if (!holds && !condition.operation.empty())
                throw UnknownComparison{condition.type + " " + condition.operation};
            // `any` is the right answer in both cases: false under "and", true under "or".
            if (holds && ((all && !*holds) || (any && *holds))) return any;
        } catch (const Unreadable& failure) {
            throw WrongValue{position, failure.value, failure.as, failure.value == 1 ? value1 : value2};
        }
    }
    if (!all && !any) return std::nullopt;
    // Nothing has settled it: "and" holds and "or" doesn't, also for an empty list.
    return all;
}

}  // namespace engine
