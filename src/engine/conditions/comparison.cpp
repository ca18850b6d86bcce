/*
 * Evaluates one condition between two texts, according to a type that says how to read them.
 * Compare strips the operands as the type and rules require and hands them to the function for
 * that type. That function returns nothing for an operation it doesn't know and throws Unreadable,
 * with the number of the operand, for a value it can't read. Callers thus can tell an unknown
 * comparison from bad data.
 */
#include "engine/conditions/comparison.h"

#include <re2/re2.h>

#include <compare>
#include <limits>

#include "base/text/booleans.h"
#include "base/text/search.h"
#include "base/text/values.h"
#include "base/time.h"
#include "engine/date_time.h"
#include "engine/number.h"

namespace engine {
namespace {

using As = Unreadable::As;

// Patterns may come from outside. Matching is linear in the length of the text, and these limits bound the rest.
constexpr std::size_t kMaxPatternBytes = 10'000;
// 4 * 1,048,576 bytes, which is 4 MiB.
constexpr std::int64_t kPatternMemory = 4 << 20;

// Operands are read in order, so when both are bad the exception names the first.
template <class Value>
Value Readable(std::optional<Value> value, int number, As as) {
    if (!value) throw Unreadable{number, as};
    return *value;
}

std::optional<double> ReadNumber(std::string_view text) {
    // NaN is unordered against every number, itself included, so of the tests below only
    // number_not_equal holds for it.
    if (base::Lower(text) == "nan") return std::numeric_limits<double>::quiet_NaN();
    return ToNumber(text);
}

std::partial_ordering OrderOfNumbers(std::string_view text1, std::string_view text2) {
    const double value1 = Readable(ReadNumber(text1), 1, As::Number);
    const double value2 = Readable(ReadNumber(text2), 2, As::Number);
    // Long ids that differ may be the same as doubles.
    const auto whole1 = ToInteger(text1);
    // For example, 9007199254740993 and 9007199254740992 are the same double but differ as
    // integers. If either text isn't whole, the doubles decide.
    const auto whole2 = ToInteger(text2);
    return whole1 && whole2 ? std::partial_ordering(*whole1 <=> *whole2) : value1 <=> value2;
}

std::optional<bool> CompareNumbers(std::string_view text1, std::string_view operation, std::string_view text2) {
    using Test = bool (*)(std::partial_ordering);
    // The operands are read only after a name has matched, so an unknown operation gives nothing
    // even if they aren't numbers.
    static constexpr std::pair<std::string_view, Test> kTests[] = {
        {"gt", std::is_gt},    {"gte", std::is_gteq},        {"lt", std::is_lt},
        {"lte", std::is_lteq}, {"number_equal", std::is_eq}, {"number_not_equal", std::is_neq},
    };
    for (const auto& [name, test] : kTests)
        if (name == operation) return test(OrderOfNumbers(text1, text2));
    return std::nullopt;
}

bool Matches(std::string_view text, std::string_view pattern) {
    // Checked before the pattern is compiled, so an overlong one costs no work.
    if (pattern.size() > kMaxPatternBytes) throw Unreadable{2, As::Pattern, "the pattern is too long"};
    re2::RE2::Options options;
    // RE2 would otherwise write a bad pattern to the log; the exception below carries the message
    // instead.
    options.set_log_errors(false);
    options.set_max_mem(kPatternMemory);
    const re2::RE2 expression(re2::StringPiece(pattern.data(), pattern.size()), options);
    if (!expression.ok()) throw Unreadable{2, As::Pattern, expression.error()};
    // Finds the pattern anywhere in the text; a match of the whole text needs anchors in the
    // pattern. An empty pattern matches every text.
    return re2::RE2::PartialMatch(re2::StringPiece(text.data(), text.size()), expression);
}

std::optional<bool> CompareTexts(std::string_view text1, std::string_view operation, std::string_view text2) {
    // Upper and lower case differ here, and no blanks have been trimmed.
    if (operation == "equal") return text1 == text2;
    if (operation == "not_equal") return text1 != text2;
    if (operation == "contain") return base::Contains(text1, text2);
    if (operation == "not_contain") return !base::Contains(text1, text2);
    if (operation == "start_with") return text1.starts_with(text2);
    if (operation == "not_start_with") return !text1.starts_with(text2);
    if (operation == "end_with") return text1.ends_with(text2);
    if (operation == "not_end_with") return !text1.ends_with(text2);
    if (operation == "regex") return Matches(text1, text2);
    return std::nullopt;
}

std::optional<bool> CompareBoolean(std::string_view text, std::string_view operation, const ComparisonRules& rules) {
    if (operation != "true" && operation != "false") return std::nullopt;
    // Nothing at all is "no", as in the filters of data tables: a cell that was never set is an empty text.
    const std::optional<bool> read = text.empty() ? false : base::ReadBoolean(text);
    // With takesAnyBoolean everything but "true" is false, even "yes", and nothing throws; " TRUE
    // " still counts as true. Without it, a text that ReadBoolean can't read is reported.
    const bool value = rules.takesAnyBoolean ? base::Lower(base::Trim(text)) == "true" : Readable(read, 1, As::Boolean);
    // The operation names the value asked for, so a false value passes the operation "false".
    return value == (operation == "true");
}

template <class Time>
bool CompareTimes(const Time& time1, bool after, const Time& time2, const ComparisonRules& rules) {
    // Equal times get the same answer for both directions, as the rules say, before any order is
    // looked at.
    if (time1 == time2) return rules.equalTimesMatch;
    return after ? time1 > time2 : time1 < time2;
}

std::optional<bool> CompareDates(std::string_view text1, std::string_view operation, std::string_view text2,
                                 const ComparisonRules& rules) {
    // These two operations take whole numbers and compare them directly, without parsing a date.
    if (operation == kUnixAfter || operation == kUnixBefore) {
        const auto time1 = Readable(ToInteger(text1), 1, As::Integer);
        const auto time2 = Readable(ToInteger(text2), 2, As::Integer);
        return CompareTimes(time1, operation == kUnixAfter, time2, rules);
    }
    if (operation != kAfter && operation != kBefore) return std::nullopt;
    DateTime time1 = Readable(ParseDateTime(text1), 1, As::DateTime);
    DateTime time2 = Readable(ParseDateTime(text2), 2, As::DateTime);
    // Where equal times match, they are compared by whole seconds: 10:00:00.2 and 10:00:00.9 then
    // count as equal. Otherwise the fractions decide.
    if (rules.equalTimesMatch) time1.fraction = time2.fraction = {};
    return CompareTimes(time1, operation == kAfter, time2, rules);
}

}  // namespace

bool HaveOffsets(std::string_view time1, std::string_view time2) {
    const auto has_offset = [](std::string_view text) {
        // RFC 3339 requires an offset or "Z", so a text that can be read this way has one. A
        // default Time is taken as the sign that it couldn't be.
        return base::TimeFromRfc3339(base::Trim(text)) != base::Time();
    };
    return has_offset(time1) && has_offset(time2);
}

std::optional<bool> Compare(std::string_view type, std::string_view value1, std::string_view operation,
                            std::string_view value2, const ComparisonRules& rules) {
    value1 = base::WithoutLineBreak(value1);
    value2 = base::WithoutLineBreak(value2);
    // Texts leave before the trimming below, so their blanks count whatever the rules say; only
    // the line break is gone.
    if (type == "String") return CompareTexts(value1, operation, value2);
    if (rules.ignoresBlanks) {
        value1 = base::Trim(value1);
        value2 = base::Trim(value2);
    }
    if (type == "Number") return CompareNumbers(value1, operation, value2);
    if (type == "Boolean") return CompareBoolean(value1, operation, rules);
    if (type == "Date&Time") return CompareDates(value1, operation, value2, rules);
    return std::nullopt;
}

}  // namespace engine
