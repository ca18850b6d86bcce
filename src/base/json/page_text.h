#pragma once

#include "base/json/json.h"
#include "base/reason.h"

namespace json {

// By this, pages show a text in the reader's language instead of the words beside it.
inline Object PageText(const base::Reason& reason) {
    return {{"key", reason.page}, {"values", ToValue(reason.values)}};
}

}  // namespace json
