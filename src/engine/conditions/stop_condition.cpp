/*
 * Decides whether a repeating node has reached its stop condition. EvaluateStopCondition resolves
 * both values in the node's scope, brings a time operation into a spelling that Compare knows, and
 * lets Compare judge. Values whose templates read the environment are masked before they reach the
 * log or a message. What Compare can't read or doesn't know becomes an error with a readable text.
 */
#include "engine/conditions/stop_condition.h"

#include <fmt/format.h>

#include "base/log/log.h"
#include "base/text/values.h"
#include "engine/conditions/comparison.h"

namespace engine {
namespace {

// equalTimesMatch stays false: a time is neither after nor before its equal, and fractions of a
// second count.
constexpr ComparisonRules kRules{.ignoresBlanks = true, .takesAnyBoolean = true};

// Everything that isn't plainly "after" means "before".
std::string_view TimeOperation(std::string_view operation) {
    if (operation.starts_with("unix_timestamp")) return operation == kUnixAfter ? kUnixAfter : kUnixBefore;
    const auto mark = operation.find('#');
    // Exactly one '#' is allowed: "2006-01-02#after#x" is refused here, before its layout is
    // looked at.
    if (mark == std::string_view::npos || operation.find('#', mark + 1) != std::string_view::npos)
        base::ThrowInvalid(fmt::format("invalid datetime operation format: {}", operation));
    const std::string_view layout = operation.substr(0, mark);
    if (layout != kDateTimeLayout)
        base::ThrowInvalid(
            fmt::format("value1 parse error with layout {}: the only layout is {}", layout, kDateTimeLayout));
    return operation.substr(mark + 1) == "after" ? kAfter : kBefore;
}

[[noreturn]] void Fail(const Unreadable& failure, std::string_view value) {
    switch (failure.as) {
        case Unreadable::As::Number:
            base::ThrowInvalid(fmt::format("value{} is not a valid number: {:.1000}", failure.value, value));
        case Unreadable::As::Integer:
            base::ThrowInvalid(fmt::format("value{} is not a valid unix timestamp: {:.1000}", failure.value, value));
        case Unreadable::As::DateTime:
            base::ThrowInvalid(fmt::format("value{} parse error with layout {}: {:.1000} doesn't fit", failure.value,
                                           kDateTimeLayout, value));
        // Invalid patterns end up here, and their reason is the whole message. Booleans can't fail
        // under takesAnyBoolean.
        default: base::ThrowInvalid(failure.reason);
    }
}

[[noreturn]] void FailUnsupported(const workflows::StopCondition& condition) {
    const std::string_view type = condition.type;
    if (type == "Number" || type == "String" || type == "Boolean")
        base::ThrowInvalid(fmt::format("unsupported {} operation: {}", base::Lower(type), condition.operation));
    base::ThrowInvalid(fmt::format("unsupported stop condition type: {}", type));
}

}  // namespace

bool EvaluateStopCondition(const Scope& scope) {
    const auto& node = scope.run.NodeOf(scope.instance);
    const workflows::StopCondition& condition = node.app->loopHandler.stopCond;
    // Without a type or an operation the values aren't even resolved, so unreadable ones go
    // unnoticed.
    if (condition.type.empty() || condition.operation.empty()) return false;

    std::string value1 = GetParsedParameters(node.stopValue1, scope, "none");
    std::string value2 = GetParsedParameters(node.stopValue2, scope, "none");
    if (condition.type == "Date&Time") {
        // Times are resolved a second time, with offsets. These texts replace the first ones only
        // as a pair: if one had an offset and the other were local, the two would be compared on
        // different clocks.
        Scope moments = scope;
        moments.withOffsets = true;
        std::string time1 = GetParsedParameters(node.stopValue1, moments, "none");
        std::string time2 = GetParsedParameters(node.stopValue2, moments, "none");
        if (HaveOffsets(time1, time2)) {
            value1 = std::move(time1);
            value2 = std::move(time2);
        }
    }
    // The template decides about the mask, not the resolved text. Fail gets these views too, so a
    // new message should use them instead of value1 and value2.
    const std::string_view shown1 = ReadsEnvironment(node.stopValue1) ? "***" : std::string_view(value1);
    const std::string_view shown2 = ReadsEnvironment(node.stopValue2) ? "***" : std::string_view(value2);
    base::log::Debug("[{}] evaluateStopCondition: type={}, value1={:.1000}, op={}, value2={:.1000}", scope.run.Uid(),
                     condition.type, shown1, condition.operation, shown2);

    // This comes before Compare, so a malformed time operation is reported even if the values are
    // unreadable as well.
    const std::string_view operation =
        condition.type == "Date&Time" ? TimeOperation(condition.operation) : std::string_view(condition.operation);
    try {
        const auto holds = Compare(condition.type, value1, operation, value2, kRules);
        // FailUnsupported doesn't return, so `holds` has a value on the next line.
        if (!holds) FailUnsupported(condition);
        return *holds;
    } catch (const Unreadable& failure) {
        Fail(failure, failure.value == 1 ? shown1 : shown2);
    }
}

}  // namespace engine
