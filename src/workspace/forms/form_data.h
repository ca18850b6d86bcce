#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// The document of a form, as far as the server reads it. docs/forms.md describes it.
namespace workspace {

// Why a form can't be submitted with some answers.
struct WrongAnswer {
    std::string field;       // its label
    bool isMissing = false;  // else it is none of the field's kind, or none of its choices
};

// The first answer that the form doesn't accept. Everything fits a text that is no form.
std::optional<WrongAnswer> FindWrongAnswer(std::string_view document, const json::Value& answers);

// The answers with null for each date that was left blank or out: databases refuse an empty text for one.
json::Value WithoutBlankDates(std::string_view document, json::Value answers);

// The document with each field's answer as its default. Throws Error for a text that is no form.
std::string WithAnswers(std::string_view document, const json::Value& answers);

}  // namespace workspace
