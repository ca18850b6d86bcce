#pragma once

#include <string_view>

#include "base/json/json.h"

namespace workflows {

// The settings of a custom node as its code gets them. `schema` and `defaults` are those of its kind, as JSON. The
// value of an expression arrives as a text, and gets the type that the schema says, if it has that form. What the node
// lacks, since its kind had no such setting then, is as in a new node.
json::Object CodeSettings(std::string_view schema, std::string_view defaults, json::Object settings);

}  // namespace workflows
