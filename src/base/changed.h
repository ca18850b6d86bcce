#pragma once

#include "base/reason.h"

namespace base {

// Somebody else has saved meanwhile what a request was to replace. Callers read it again, and then decide.
inline constexpr std::string_view kChanged = "requestError.changed";

// The author is the one who has saved, if known.
[[noreturn]] inline void ThrowChanged(std::string_view author = {}) {
    throw Failure(kChanged, "somebody else has saved it since you opened it: read it again",
                  OnPages("form.replace_text").With("author", author));
}

}  // namespace base
