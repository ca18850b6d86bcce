/*
 * Checks and changes the answers to a form by its JSON document. FieldsOf takes the list of fields
 * out of the document, and Member and TextOf look into each field without minding what is absent
 * or of another type. A document that can't be parsed therefore has no fields for FindWrongAnswer
 * and WithoutBlankDates, which then find nothing to object to or to change. WithAnswers parses the
 * document itself, since it edits and returns it, and lets the Error through.
 */
#include "workspace/forms/form_data.h"

#include <algorithm>

#include "base/text/values.h"
#include "base/time.h"

namespace workspace {
namespace {

constexpr std::string_view kFields = "fields";
constexpr std::string_view kConfig = "__config__";
constexpr std::string_view kKey = "__vModel__";

// Null stays null, so calls can be nested without a check between them. The result points into the
// value and lasts only as long as that does.
const json::Value* Member(const json::Value* value, std::string_view key) {
    const json::Object* object = value ? value->if_object() : nullptr;
    return object ? object->if_contains(key) : nullptr;
}

std::string TextOf(const json::Value* value) {
    return value && value->is_string() ? std::string(value->get_string()) : std::string();
}

// Just the boolean counts: the text "true" and the number 1 don't.
bool IsTrue(const json::Value* value) { return value && *value == true; }

// Blank are a missing answer, null, an empty list and a text of spaces. 0 and false are answers.
bool IsEmpty(const json::Value* answer) {
    if (!answer || answer->is_null()) return true;
    if (answer->is_array()) return answer->get_array().empty();
    return answer->is_string() && base::Trim(answer->get_string()).empty();
}

// "2026-01-31", or "2026-01-31 18:00:00" where the time is asked for, too. It means the same in every time zone.
bool IsDate(const json::Value& answer, bool with_time) {
    std::string moment = TextOf(&answer);
    // A plain date gets a time, so both kinds pass the same check. "2026-01-31 18:00:00" in a
    // field without time grows to 28 characters and fails by its length.
    if (!with_time) moment += " 00:00:00";
    // "28" as a year is 0028 in browsers.
    if (moment.size() != 19 || moment[10] != ' ' || moment[0] == '0') return false;
    moment[10] = 'T';
    // The fraction keeps the first second of 1970 apart from no time at all.
    return base::TimeFromRfc3339(moment + ".001Z") != base::Time{};
}

// Programs may write 1 as 1.0, which browsers don't.
bool IsSame(const json::Value& one, const json::Value& other) {
    if (one.is_number() && other.is_number()) return one.to_number<double>() == other.to_number<double>();
    return one == other;
}

// A choice is an object with a "value" or the bare value itself: {"label": "Small", "value": "s"}
// accepts "s" and not "Small".
bool IsChoice(const json::Array& choices, const json::Value& answer) {
    return std::ranges::any_of(choices, [&](const json::Value& choice) {
        const json::Value* value = Member(&choice, "value");
        return IsSame(value ? *value : choice, answer);
    });
}

// Where a choice has none to offer, the form's page has found them elsewhere.
bool Fits(const json::Value& field, std::string_view tag, const json::Value& answer) {
    const auto has = [&](std::string_view word) { return tag.find(word) != std::string_view::npos; };
    const std::string type = TextOf(Member(&field, "type"));
    if (has("number")) return answer.is_number();
    // A switch with an "active-value" may stand for other values than true and false, so its
    // answer isn't checked.
    if (has("switch")) return answer.is_bool() || Member(&field, "active-value");
    // Other types of date fields, such as ranges, pass unchecked.
    if (has("date")) return (type != "date" && type != "datetime") || IsDate(answer, type == "datetime");
    if (has("select") || has("radio") || has("checkbox")) {
        const json::Value* slot = Member(Member(&field, "__slot__"), "options");
        const json::Value* offered = slot ? slot : Member(&field, "options");
        const json::Array* choices = offered ? offered->if_array() : nullptr;
        if (!choices || choices->empty()) return true;
        if (!has("checkbox") && !IsTrue(Member(&field, "multiple"))) return IsChoice(*choices, answer);
        // Several choices come as a list, even if just one is taken: "a" is refused where ["a"]
        // fits.
        return answer.is_array() &&
               std::ranges::all_of(answer.get_array(), [&](const json::Value& one) { return IsChoice(*choices, one); });
    }
    return !has("input") || answer.is_string();
}

// None of a text that is no form.
json::Array FieldsOf(std::string_view document) try {
    json::Value form = json::Parse(document);
    const json::Value* fields = Member(&form, kFields);
    return fields && fields->is_array() ? fields->get_array() : json::Array();
} catch (const base::Error&) {
    return {};
}

}  // namespace

std::optional<WrongAnswer> FindWrongAnswer(std::string_view document, const json::Value& answers) {
    for (const json::Value& field : FieldsOf(document)) {
        const json::Value* config = Member(&field, kConfig);
        const std::string key = TextOf(Member(&field, kKey));
        const std::string tag = TextOf(Member(config, "tag"));
        const std::string label = TextOf(Member(config, "label"));
        const json::Value* answer = Member(&answers, key);
        const WrongAnswer wrong{.field = label.empty() ? key : label};
        // A blank answer is never of the wrong kind. Whether it may be blank is decided below.
        if (!IsEmpty(answer) && !Fits(field, tag, *answer)) return wrong;
        // A switch that must be on is a consent.
        const bool is_off = tag.find("switch") != std::string::npos && answer && *answer == false;
        // False isn't blank for IsEmpty, so a required switch that is off needs its own condition.
        if (IsTrue(Member(config, "required")) && (IsEmpty(answer) || is_off)) return WrongAnswer{wrong.field, true};
    }
    return std::nullopt;
}

json::Value WithoutBlankDates(std::string_view document, json::Value answers) {
    // Points into `answers`, which is changed in place and then returned.
    json::Object* const given = answers.if_object();
    if (!given) return answers;
    for (const json::Value& field : FieldsOf(document)) {
        const std::string key = TextOf(Member(&field, kKey));
        const std::string tag = TextOf(Member(Member(&field, kConfig), "tag"));
        // A date that was left out counts as blank and is added as null. A field without a key is
        // passed over, or it would add an answer with an empty name.
        if (!key.empty() && tag.find("date") != std::string::npos && IsEmpty(given->if_contains(key)))
            (*given)[key] = nullptr;
    }
    return answers;
}

std::string WithAnswers(std::string_view document, const json::Value& answers) {
    json::Value form = json::Parse(document);
    json::Object* object = form.if_object();
    json::Value* fields = object ? object->if_contains(kFields) : nullptr;
    if (fields && fields->is_array())
        for (json::Value& field : fields->get_array()) {
            json::Object* members = field.if_object();
            json::Value* config = members ? members->if_contains(kConfig) : nullptr;
            if (!config || !config->is_object()) continue;
            const json::Value* answer = Member(&answers, TextOf(Member(&field, kKey)));
            // An answer of null also becomes the default. Without an answer the author's default
            // goes, so that it can't be taken for something that was answered.
            if (answer) config->get_object()["defaultValue"] = *answer;
            else config->get_object().stable_erase("defaultValue");
        }
    return json::Text(form);
}

}  // namespace workspace
