/*
 * Checks HandleCondition against tables of conditions, using the short texts that Evaluate makes
 * of its results and exceptions. The first table puts one condition in each row, which shows what
 * a single comparison accepts, what it gives and which value it blames. The second table combines
 * conditions to show when a relation stops reading them. The last test hands the "regex" operation
 * patterns that would exhaust a simple matcher.
 */
#include "engine/conditions/conditions.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

// "true", "false", "none", or where the value stands that can't be read, and what it should have been.
std::string Evaluate(const std::vector<Condition>& conditions, std::string_view relation) {
    // LacksVariable isn't caught here: a condition with `missing` set would fail the test with
    // that exception. No row sets it.
    try {
        const auto result = HandleCondition(conditions, relation);
        return !result ? "none" : *result ? "true" : "false";
    } catch (const UnknownComparison&) {
        return "no comparison";
    } catch (const WrongValue& wrong) {
        // Indexed by Unreadable::As, so the words must stay in the order of its enumerators:
        // DateTime is 3 and gives "date".
        constexpr const char* kWanted[] = {"number", "integer", "boolean", "date", "pattern"};
        return fmt::format("[{}].value{} \"{}\": no {}", wrong.condition, wrong.value, wrong.text,
                           kWanted[static_cast<std::size_t>(wrong.wanted)]);
    }
}

// One line break at the end of a value doesn't count: "5\n" is read as 5 and "approved\r\n" equals
// "approved", while "5\n\n" is no number. Other blanks do count, so " 2" fails. Large whole
// numbers need an exact comparison: 1234567890123456789 and 1234567890123456790 round to the same
// double, and "lt" would then be false.
TEST(Conditions, CompareByType) {
    const std::string after = "2006-01-02 15:04:05#after";
    const std::string before = "2006-01-02 15:04:05#before";
    // Equal times match both operations under these rules, and fractions are ignored: 09:05:07.9
    // is both after and before 9:05:07. Zones are applied before comparing: 00:30 at +01:00 is
    // 23:30 UTC of the day before, and 22:30 at -05:30 is 04:00 UTC of the next day, one second
    // past 03:59:59.
    const struct {
        std::string type;
        json::Value value1;
        std::string operation;
        json::Value value2;
        // Where the second date is empty, value1 is still the one blamed, because it is read
        // first. 2024-02-29 is a real leap day, so the blame passes to 2026-02-30 behind it. An
        // unknown operation is noticed before the values are read: "x" and "y" under "equal" give
        // "no comparison", not "no number".
        std::string result;
    } cases[] = {
        {"Number", "2", "gt", "1.5", "true"},
        {"Number", "+2", "gt", "2", "false"},
        {"Number", "2", "gte", "20e-1", "true"},
        {"Number", "-2", "lt", ".5", "true"},
        {"Number", "3", "lte", "2", "false"},
        {"Number", 2, "number_equal", "2.0", "true"},
        {"Number", "2", "number_not_equal", "2", "false"},
        {"Number", 1234567890123456789, "lt", "1234567890123456790", "true"},
        {"Number", "NaN", "number_equal", "NaN", "false"},
        {"Number", "NaN", "number_not_equal", "NaN", "true"},
        {"Number", "5\n", "gt", "3\r\n", "true"},
        {"Number", "5\n\n", "gt", "3", "[0].value1 \"5\n\n\": no number"},
        {"Number", " 2", "gt", "1", "[0].value1 \" 2\": no number"},
        {"Number", "2", "gt", "", "[0].value2 \"\": no number"},
        {"Number", "0x10", "gt", "1", "[0].value1 \"0x10\": no number"},
        {"Number", "inf", "gt", "1", "[0].value1 \"inf\": no number"},
        {"Number", "+-1", "gt", "1", "[0].value1 \"+-1\": no number"},
        {"String", "abc", "contain", "b", "true"},
        {"String", "abc", "contain", "", "true"},
        {"String", "abc", "not_contain", "B", "true"},
        {"String", "abc", "start_with", "ab", "true"},
        {"String", "abc", "not_start_with", "", "false"},
        {"String", "abc", "end_with", "bc", "true"},
        {"String", "abc", "not_end_with", "bc", "false"},
        {"String", "", "equal", nullptr, "true"},
        {"String", "a", "not_equal", "A", "true"},
        {"String", "approved\n", "equal", "approved", "true"},
        {"String", "approved", "equal", "approved\r\n", "true"},
        {"String", "approved\n\n", "equal", "approved", "false"},
        {"String", "not approved", "end_with", "approved\n", "true"},
        {"String", "approved\n", "regex", "^approved$", "true"},
        {"String", "order 12", "regex", "\\d+$", "true"},
        {"String", "order", "regex", "^\\d", "false"},
        {"String", "order", "regex", "(", "[0].value2 \"(\": no pattern"},
        {"Boolean", "T", "true", "", "true"},
        {"Boolean", "0", "false", "", "true"},
        {"Boolean", "True\n", "true", "", "true"},
        {"Boolean", true, "true", "", "true"},
        {"Boolean", "tRUE", "true", "", "[0].value1 \"tRUE\": no boolean"},
        {"Boolean", "", "true", "", "false"},
        {"Boolean", "", "false", "", "true"},
        {"Boolean", " ", "false", "", "[0].value1 \" \": no boolean"},
        {"Date&Time", "2026-03-02 09:05:07.9", after, "2026-03-02 9:05:07", "true"},
        {"Date&Time", "2026-03-02 09:05:07.9", before, "2026-03-02 9:05:07", "true"},
        {"Date&Time", "2026-03-02 09:05:06", after, "2026-03-02 09:05:07", "false"},
        {"Date&Time", "2026-03-02T09:05:07.892Z", after, "2026-03-02 09:05:06", "true"},
        {"Date&Time", "2026-03-02T00:30:00+01:00", before, "2026-03-02 00:00:00", "true"},
        {"Date&Time", "2026-03-01T22:30:00-05:30", after, "2026-03-02T03:59:59", "true"},
        {"Date&Time", "2026-03-02T09:05:07+1", before, "", "[0].value1 \"2026-03-02T09:05:07+1\": no date"},
        {"Date&Time", "2024-02-29 00:00:00", before, "2026-02-30 00:00:00",
         "[0].value2 \"2026-02-30 00:00:00\": no date"},
        {"Date&Time", "2026-3-02 00:00:00", before, "", "[0].value1 \"2026-3-02 00:00:00\": no date"},
        {"Date&Time", "2026-03-02 24:00:00", before, "", "[0].value1 \"2026-03-02 24:00:00\": no date"},
        {"Date&Time", "2026-03-02 00:00:00Z", before, "", "[0].value1 \"2026-03-02 00:00:00Z\": no date"},
        {"Date&Time", "7", "unix_timestamp_after", "7", "true"},
        {"Date&Time", "7", "unix_timestamp_before", "7", "true"},
        {"Date&Time", "8", "unix_timestamp_before", "7", "false"},
        {"Date&Time", "1.5", "unix_timestamp_after", "7", "[0].value1 \"1.5\": no integer"},
        {"Date&Time", "1", "unix_timestamp_after", "x", "[0].value2 \"x\": no integer"},
        // Without a result the condition is passed over, and "and" holds.
        {"Number", "x", "equal", "y", "no comparison"},
        {"Colour", "red", "equal", "blue", "no comparison"},
    };
    for (const auto& [type, value1, operation, value2, result] : cases)
        EXPECT_EQ(Evaluate({{type, value1, operation, value2}}, "and"), result)
            << type << ' ' << json::Text(value1) << ' ' << operation << ' ' << json::Text(value2);
}

TEST(Conditions, RelationJoinsThem) {
    const Condition yes{"String", "a", "equal", "a"};
    const Condition no{"String", "a", "equal", "b"};
    // Its first value can't be read, so a plain "true" or "false" proves that the loop ended
    // before reaching it.
    const Condition broken{"Number", "a", "gt", "b"};
    const Condition unknown{"String", "a", "resembles", "b"};
    const std::string failure = "[1].value1 \"a\": no number";
    // For {no, broken}, "and" is settled by the first condition, while "or" has to read the second
    // and fails at position 1; {yes, broken} is the reverse. "xor" settles nothing early, so a
    // failure or an unknown operation comes before "none". The row {{}} holds one condition
    // without an operation, which is passed over and gives the same as an empty list.
    const struct {
        std::vector<Condition> conditions;
        std::string both, either, other;
    } cases[] = {
        {{}, "true", "false", "none"},
        {{yes, no}, "false", "true", "none"},
        {{unknown}, "no comparison", "no comparison", "no comparison"},
        {{{}}, "true", "false", "none"},
        {{no, broken}, "false", failure, failure},
        {{yes, broken}, failure, "true", failure},
    };
    for (const auto& [conditions, both, either, other] : cases) {
        EXPECT_EQ(Evaluate(conditions, "and"), both);
        EXPECT_EQ(Evaluate(conditions, "or"), either);
        EXPECT_EQ(Evaluate(conditions, "xor"), other);
    }
}

// Patterns can come from outside: neither their length nor what they repeat may hurt the server.
TEST(Conditions, HostilePatternsEnd) {
    const std::string text(100'000, 'a');
    const auto regex = [&](std::string pattern) {
        return Evaluate({{"String", json::Value(text), "regex", json::Value(pattern)}}, "and");
    };
    // The text has no "b", so a backtracking matcher would try exponentially many ways of
    // splitting its 100,000 letters before giving up.
    EXPECT_EQ(regex("(a*)*b"), "false");
    EXPECT_EQ(regex("(a+)+$"), "true");
    // The nested counts multiply to 1000 * 1000 * 1000 = 1,000,000,000 letters, so the pattern has
    // to be refused instead of expanded. Just the end of the result is compared because the text
    // before it quotes the whole pattern.
    EXPECT_TRUE(regex("((a{1000}){1000}){1000}").ends_with("no pattern"));
    EXPECT_TRUE(regex(std::string(1'000'000, '(')).ends_with("no pattern"));
}

}  // namespace
}  // namespace engine
