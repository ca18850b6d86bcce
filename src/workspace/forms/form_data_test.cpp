/*
 * Checks the answers to one sample form, and what becomes of both when dates are blanked or
 * answers filled in. The tests share the form and parse small JSON texts against it, including
 * documents that are no form at all.
 */
#include "workspace/forms/form_data.h"

#include <gtest/gtest.h>

namespace workspace {
namespace {

// The fields differ in what they exercise: choices under "__slot__" and directly in "options", a
// choice written 1.0, a switch without a label, and dates with and without a time. The tests below
// refer to fields by position, so new ones belong at the end.
const std::string kForm = R"({"fields": [
  {"__vModel__": "name", "__config__": {"tag": "el-input", "label": "Name", "required": true}},
  {"__vModel__": "days", "__config__": {"tag": "el-input-number", "label": "Days", "defaultValue": 3}},
  {"__vModel__": "size", "__config__": {"tag": "el-select", "label": "Size"},
   "__slot__": {"options": [{"label": "Small", "value": "s"}, {"label": "One", "value": 1.0}]}},
  {"__vModel__": "extras", "__config__": {"tag": "el-checkbox-group", "label": "Extras"}, "options": ["a", "b"]},
  {"__vModel__": "agreed", "__config__": {"tag": "el-switch", "label": "", "required": true}},
  {"__vModel__": "day", "__config__": {"tag": "el-date-picker", "label": "Day"}, "type": "date"},
  {"__vModel__": "start", "__config__": {"tag": "el-date-picker", "label": "Start"}, "type": "datetime"}]})";

TEST(FormData, AnswersMustFitTheirFields) {
    const struct {
        const char* more;  // beside a name and the agreement
        // The label and, for a required field left blank, " is missing". Empty when all answers
        // fit.
        const char* wrong;
    } cases[] = {
        {R"({})", ""},
        {R"({"days": null, "size": "", "extras": [], "day": "", "other": {}})", ""},
        {R"({"days": 2.5, "size": 1, "extras": ["b", "a"], "day": "2028-02-29", "start": "2026-01-31 18:00:00"})", ""},
        {R"({"name": " "})", "Name is missing"},
        {R"({"name": ["Ada"]})", "Name"},
        {R"({"days": "2"})", "Days"},
        {R"({"size": "Small"})", "Size"},
        {R"({"size": ["s"]})", "Size"},
        {R"({"extras": "a"})", "Extras"},
        {R"({"extras": ["a", "c"]})", "Extras"},
        {R"({"agreed": false})", "agreed is missing"},
        {R"({"agreed": "yes"})", "agreed"},
        {R"({"day": "2026-02-29"})", "Day"},
        {R"({"day": "2026-01-31 18:00:00"})", "Day"},
        {R"({"day": "0027-02-28"})", "Day"},
        {R"({"start": "2026-01-31"})", "Start"},
    };
    for (const auto& [more, expected] : cases) {
        // Starts from answers that fit, so a case names just what differs. {"name": " "}
        // overwrites "Ada" and leaves the agreement.
        json::Object answers{{"name", "Ada"}, {"agreed", true}};
        const json::Value changes = json::Parse(more);
        for (const auto& [key, value] : changes.get_object()) answers[key] = value;
        const auto wrong = FindWrongAnswer(kForm, answers);
        EXPECT_EQ(wrong ? wrong->field + (wrong->isMissing ? " is missing" : "") : "", expected) << more;
    }
    // Null has no members, so the required name is missing.
    EXPECT_TRUE(FindWrongAnswer(kForm, nullptr));
    // The last text has a list of fields, but neither 1 nor {} has a tag or is required.
    for (const char* no_form : {"", "{", "[]", R"({"fields": 1})", R"({"fields": [1, {}]})"})
        EXPECT_FALSE(FindWrongAnswer(no_form, nullptr)) << no_form;
}

TEST(FormData, ABlankDateIsNull) {
    const json::Value answers = json::Parse(R"({"name": "", "day": "", "start": " ", "other": ""})");
    // Just the dates turn into null. The blank name and the unknown "other" keep their empty
    // texts.
    EXPECT_EQ(json::Text(WithoutBlankDates(kForm, answers)), R"({"name":"","day":null,"start":null,"other":""})");
    // Dates that were left out are appended in the order of the form.
    EXPECT_EQ(json::Text(WithoutBlankDates(kForm, json::Object{{"name", "Ada"}})),
              R"({"name":"Ada","day":null,"start":null})");
    EXPECT_EQ(WithoutBlankDates("{", answers), answers);
    EXPECT_EQ(WithoutBlankDates(kForm, nullptr), nullptr);
}

TEST(FormData, ShowsGivenAnswers) {
    const json::Value shown = json::Parse(WithAnswers(kForm, json::Object{{"name", "<b>"}, {"size", 1}}));
    // Takes the position in the form: 0 is the name, 1 the days, 2 the size.
    const auto config = [&](int field) { return shown.at("fields").at(field).at("__config__"); };
    EXPECT_EQ(config(0).at("defaultValue"), "<b>");
    // The form's own default of 3 must go, as no days were answered.
    EXPECT_FALSE(config(1).as_object().contains("defaultValue"));
    EXPECT_EQ(config(2).at("defaultValue"), 1);
    EXPECT_THROW(WithAnswers("{", nullptr), base::Error);
}

}  // namespace
}  // namespace workspace
