/*
 * Runs EvaluateStopCondition on a workflow with a single repeating node. Evaluate writes a row's
 * condition into the definition, begins a run, records one result of the node and returns the
 * verdict or the text of the error. The values thus go through templates as well as through the
 * comparison. A separate test makes sure that the value of an environment variable doesn't show in
 * a failure.
 */
#include "engine/conditions/stop_condition.h"

#include <fmt/format.h>

#include "engine/test_run.h"

namespace engine {
namespace {

class StopCondition : public TestRun {
protected:
    // "true", "false" or the failure.
    std::string Evaluate(std::string_view type, std::string_view value1, std::string_view operation,
                         std::string_view value2) {
        // Going through JSON escapes the values, so a line break such as the one in "ready\n"
        // can't spoil the definition.
        const json::Object condition{{"type", type}, {"value1", value1}, {"operation", operation}, {"value2", value2}};
        // Doubled braces are literal ones to fmt; just the {} behind "stopCond" is filled in.
        Begin(fmt::format(R"([{{"instId":"n","template":"t","loopHandler":{{"loopType":"for","stopCond":{}}}}}])",
                          json::Text(condition)));
        // The templates in the rows read this output: {{n.output.-1.count}} gives 5, and
        // {{n.output.0.text}} gives "it's", whose apostrophe has to arrive unchanged.
        const runs::Instance& instance = Ran("n", 0, R"({"text":"it's","count":5})");
        try {
            return EvaluateStopCondition(At(instance)) ? "true" : "false";
        } catch (const base::Error& error) {
            return error.what();
        }
    }
};

TEST_F(StopCondition, ComparesByType) {
    // Unlike in condition nodes, equal times match neither operation and fractions count: 07.2 is
    // after 07.19, being 200 against 190 milliseconds. An ending other than "after" is taken for
    // "before", so "#sideways" holds for 07 against 08.
    const std::string after = "2006-01-02 15:04:05#after";
    const std::string before = "2006-01-02 15:04:05#before";
    // The first two rows lack a type or an operation and give "false", although 1 is greater than
    // 0 and "x" is no number. Blanks are ignored around numbers but count in strings, so " a"
    // doesn't equal "a". As a boolean, "1" is simply false and not a failure.
    const struct {
        std::string_view type, value1, operation, value2, result;
    } cases[] = {
        {"", "1", "gt", "0", "false"},
        {"Number", "x", "", "0", "false"},
        {"Number", " 2 ", "gt", "\t1.5e0", "true"},
        {"Number", "{{n.output.-1.count}}", "gte", "5", "true"},
        {"Number", "", "gt", "1", "value1 is not a valid number: "},
        {"Number", "1", "gt", " x", "value2 is not a valid number:  x"},
        {"Number", "1", "equal", "1", "unsupported number operation: equal"},
        {"String", " a", "equal", "a", "false"},
        {"String", "ready\n", "equal", "ready", "true"},
        {"String", "a", "end_with", "", "true"},
        {"String", "{{n.output.0.text}}", "equal", "it's", "true"},
        {"String", "{{n.output.0.text}}!", "equal", "it's!", "true"},
        {"String", "a", "gte", "a", "unsupported string operation: gte"},
        {"String", "a", "regex", "(", "missing ): ("},
        {"Boolean", " TRUE ", "true", "", "true"},
        {"Boolean", "1", "true", "", "false"},
        {"Boolean", "", "false", "", "true"},
        {"Boolean", "true", "yes", "", "unsupported boolean operation: yes"},
        {"Date&Time", " 5 ", "unix_timestamp_after", "4", "true"},
        {"Date&Time", "5", "unix_timestamp_after", "5", "false"},
        {"Date&Time", "5", "unix_timestamp_before", "5", "false"},
        {"Date&Time", "4", "unix_timestamp_whatever", "5", "true"},
        {"Date&Time", "1.5", "unix_timestamp_after", "5", "value1 is not a valid unix timestamp: 1.5"},
        {"Date&Time", "2026-03-02 09:05:07.2", after, " 2026-03-02 9:05:07.19", "true"},
        {"Date&Time", "2026-03-02 09:05:07", after, "2026-03-02 09:05:07", "false"},
        {"Date&Time", "2026-03-02 09:05:07", before, "2026-03-02 09:05:08", "true"},
        {"Date&Time", "2026-03-02 09:05:07", "2006-01-02 15:04:05#sideways", "2026-03-02 09:05:08", "true"},
        {"Date&Time", "", "after", "", "invalid datetime operation format: after"},
        {"Date&Time", "", "2006-01-02#after#x", "", "invalid datetime operation format: 2006-01-02#after#x"},
        {"Date&Time", "2026-03-02 09:05:07", after, "soon",
         "value2 parse error with layout 2006-01-02 15:04:05: soon doesn't fit"},
        {"Colour", "red", "equal", "red", "unsupported stop condition type: Colour"},
    };
    for (const auto& [type, value1, operation, value2, result] : cases)
        EXPECT_EQ(Evaluate(type, value1, operation, value2), result)
            << type << ' ' << value1 << ' ' << operation << ' ' << value2;
}

TEST_F(StopCondition, FailuresHideEnvironmentVariables) {
    // The value is no number on purpose: the comparison has to fail, and its message would quote
    // "secret" if the mask were missing.
    environment_.AddEnvVariable({.project = "p", .key = "KEY", .value = "secret"});
    EXPECT_EQ(Evaluate("Number", "{{var.env.KEY}}", "gt", "1"), "value1 is not a valid number: ***");
}

}  // namespace
}  // namespace engine
