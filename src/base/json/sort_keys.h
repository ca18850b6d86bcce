#pragma once

#include "base/json/json.h"

namespace json {

// Members of free-form objects come in the order in which a client wrote them; equal objects give equal text only when
// sorted.
void SortKeys(Value& value);

}  // namespace json
