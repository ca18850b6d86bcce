/*
 * Checks how settings of custom nodes are converted and completed. The first test sends one
 * setting through CodeSettings for each row of a table; the second compares what LackingSettings
 * adds, and gives both functions a schema that isn't JSON.
 */
#include "workflows/custom_apps/code_settings.h"

#include <gtest/gtest.h>

namespace workflows {
namespace {

TEST(CodeSettingsTest, HaveTheTypesThatTheFormSays) {
    // `given` and `expected` are JSON, so the quotes matter: "100" in quotes is a text, 100
    // without them a number.
    const struct {
        const char* type;
        const char* given;
        const char* expected;
    } cases[] = {
        {"number", R"("100")", "100"},
        {"number", R"(" 2.5 ")", "2.5"},
        {"number", "7", "7"},
        {"number", R"("12 kg")", R"("12 kg")"},
        {"number", R"("")", R"("")"},
        {"number", R"("true")", R"("true")"},
        {"integer", R"("-3")", "-3"},
        {"boolean", R"("false")", "false"},
        {"boolean", R"("True")", "true"},
        {"boolean", R"("maybe")", R"("maybe")"},
        {"array", R"("[1, 2]")", "[1,2]"},
        {"array", R"(["1"])", R"(["1"])"},
        {"object", R"("{\"a\": 1}")", R"({"a":1})"},
        {"string", R"("100")", R"("100")"},
        {"string", R"("{\"a\": 1}")", R"("{\"a\": 1}")"},
        {"unknown", R"("1")", R"("1")"},
    };
    // The schema has the one property `a` with the row's type. Comparing the written JSON shows a
    // wrong type as well as a wrong value.
    for (const auto& [type, given, expected] : cases) {
        const json::Object schema{{"properties", json::Object{{"a", json::Object{{"type", type}}}}}};
        const json::Object settings = CodeSettings(json::Text(schema), {{"a", json::Parse(given)}});
        EXPECT_EQ(json::Text(settings.at("a")), expected) << type << " " << given;
    }
}

TEST(CodeSettingsTest, BeginAsInANewNodeWhereTheNodeIsOlder) {
    // Only `currency` and `rate` bring a default; `odd` isn't an object and `none` has no default,
    // so neither may appear in the result.
    const char* schema = R"({"properties": {"currency": {"type": "string", "default": "EUR"}, "rate": {"default": 2},
                            "odd": null, "none": {"type": "string"}}})";
    // `price` is given as 1, so the 5 is dropped, and "USD" stands before the schema's "EUR".
    EXPECT_EQ(LackingSettings(schema, R"({"currency": "USD", "price": 5, "timeout": "30"})", {{"price", 1}}),
              (json::Object{{"currency", "USD"}, {"timeout", "30"}, {"rate", 2}}));
    // "[]" is valid JSON but no object, and counts as no defaults.
    EXPECT_EQ(LackingSettings("no JSON", "[]", {{"price", "1"}}), json::Object());
    EXPECT_EQ(CodeSettings("no JSON", {{"price", "1"}}), (json::Object{{"price", "1"}}));
}

}  // namespace
}  // namespace workflows
