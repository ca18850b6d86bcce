#pragma once

#include "base/json.h"

namespace json {

// Free members come in the order in which some client wrote them; their texts are equal only when sorted.
void SortKeys(Value& value);

}  // namespace json
