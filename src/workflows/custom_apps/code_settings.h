#pragma once

#include <string_view>

#include "base/json/json.h"

namespace workflows {

// What a new custom node has in those settings that these lack, since its kind had none of them then. `schema` and
// `defaults` are those of the kind, as JSON.
json::Object LackingSettings(std::string_view schema, std::string_view defaults, const json::Object& settings);
// The settings of a custom node as its code gets them: the value of an expression arrives as a text, and gets the type
// that the schema says, if it has that form.
json::Object CodeSettings(std::string_view schema, json::Object settings);

}  // namespace workflows
